#include "machine/folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "machine/description.h"
#include "machine/model.h"

namespace {

using PATH = std::filesystem::path;

constexpr char kLockFile[] = "lock";
constexpr char kMarksFolder[] = "marks";
constexpr char kDraftEnding[] = ".new";
constexpr useconds_t kPatienceWithOtherProcess = 10'000;

// An open file, or none. Its locks go when it is closed.
struct OPEN_FILE {
    OPEN_FILE() = default;
    OPEN_FILE(const PATH& path, int flags)
        : Descriptor(open(path.c_str(), flags | O_CLOEXEC, 0666)) {}
    OPEN_FILE(OPEN_FILE&& other) : Descriptor(std::exchange(other.Descriptor, -1)) {}
    ~OPEN_FILE() {
        if (Descriptor >= 0) close(Descriptor);
    }
    explicit operator bool() const { return Descriptor >= 0; }

    int Descriptor = -1;
};

struct IMAGE {
    uint8_t* Bytes;
    size_t Size;
    std::string Part;  // whose content it is
};

struct FOLDER {
    ~FOLDER() {
        for (const auto& [name, image] : Images) {
            Path.empty() ? std::free(image.Bytes) : void(munmap(image.Bytes, image.Size));
        }
    }

    PATH Path;  // empty: the computer is in memory
    std::recursive_mutex Mutex;
    std::map<PATH, IMAGE> Images;            // by their TruePath
    std::map<std::string, OPEN_FILE> Marks;  // of this process
    // In memory only.
    std::map<std::string, std::string> Files;
    std::set<std::string> OtherMarks;
};

// The one lock between processes; they wait for it.
OPEN_FILE LockFolder(const FOLDER& folder) {
    OPEN_FILE file(folder.Path / kLockFile, O_RDWR | O_CREAT);
    while (file && flock(file.Descriptor, LOCK_EX) != 0) {
        if (errno != EINTR) return {};
    }
    return file;
}

bool WriteAll(const OPEN_FILE& file, std::string_view content) {
    while (file && !content.empty()) {
        const ssize_t written = write(file.Descriptor, content.data(), content.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) content.remove_prefix(written);
    }
    return static_cast<bool>(file);
}

// Under the folder's lock. A program killed meanwhile leaves no half file under this name.
bool WriteWhole(const PATH& path, std::string_view content) {
    const PATH draft = PATH(path) += kDraftEnding;
    if (WriteAll(OPEN_FILE(draft, O_WRONLY | O_CREAT | O_TRUNC), content) &&
        rename(draft.c_str(), path.c_str()) == 0) {
        return true;
    }
    const int error = errno;
    unlink(draft.c_str());
    errno = error;
    return false;
}

std::optional<std::string> ReadWhole(const PATH& path) {
    const OPEN_FILE file(path, O_RDONLY);
    if (!file) return std::nullopt;
    std::string content;
    char piece[4096];
    for (;;) {
        const ssize_t count = read(file.Descriptor, piece, sizeof piece);
        if (count == 0) return content;
        if (count > 0) content.append(piece, count);
        if (count < 0 && errno != EINTR) return std::nullopt;
    }
}

bool IsMissing(const PATH& path) {
    struct stat status;
    return lstat(path.c_str(), &status) != 0 && errno == ENOENT;
}

using FILL = std::function<void(uint8_t* bytes)>;

bool CreateImageIfMissing(const FOLDER& folder, const PATH& path, size_t size, const FILL& fill) {
    if (!IsMissing(path)) return true;
    std::string content(size, '\0');
    fill(reinterpret_cast<uint8_t*>(content.data()));
    const OPEN_FILE lock = LockFolder(folder);
    return lock && (!IsMissing(path) || WriteWhole(path, content));
}

uint8_t* RefuseImage(const std::string& name) {
    MachineRefuse("cannot use \"%s\": %s", name.c_str(), std::strerror(errno));
    return nullptr;
}

uint8_t* RefuseImageSize(const std::string& name, size_t found, size_t wanted) {
    MachineRefuse("\"%s\" has %zu bytes, not %zu", name.c_str(), found, wanted);
    return nullptr;
}

uint8_t* MapImageFile(const FOLDER& folder, const std::string& name, size_t size,
                      const FILL& fill) {
    const PATH path = folder.Path / name;
    if (!CreateImageIfMissing(folder, path, size, fill)) return RefuseImage(name);
    const OPEN_FILE file(path, O_RDWR);
    struct stat status;
    if (!file || fstat(file.Descriptor, &status) != 0) return RefuseImage(name);
    if (std::cmp_not_equal(status.st_size, size)) {
        return RefuseImageSize(name, status.st_size, size);
    }
    void* bytes = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.Descriptor, 0);
    return bytes != MAP_FAILED ? static_cast<uint8_t*>(bytes) : RefuseImage(name);
}

uint8_t* MakeImageInMemory(const std::string& name, size_t size, const FILL& fill) {
    auto* bytes = static_cast<uint8_t*>(std::calloc(1, size));
    if (bytes == nullptr) return RefuseImage(name);
    fill(bytes);
    return bytes;
}

// The same for all functions of a controller.
std::string PartName(const MACHINE_DEVICE* device, const char* setting) {
    std::string name = device->Model->Family;
    for (const int number : {device->Place.Segment, device->Place.Bus, device->Place.Device}) {
        name.append("-").append(std::to_string(number));
    }
    return name.append(".").append(setting);
}

// One spelling for a file, which need not exist, however its name leads there.
PATH TruePath(const FOLDER& folder, const PATH& name) {
    const PATH path = folder.Path / name;
    std::error_code error;
    const PATH resolved = folder.Path.empty() ? PATH() : weakly_canonical(path, error);
    return resolved.empty() ? path.lexically_normal() : resolved;
}

// Whether the machine itself may write, replace or lock the file at this TruePath.
bool IsOwnFile(const FOLDER& folder, const PATH& path) {
    for (const char* own :
         {MACHINE_DESCRIPTION_FILE, MACHINE_SERVICE_FILE, MACHINE_DEBUGGER_FILE, kLockFile}) {
        if (path == TruePath(folder, own)) return true;
    }
    return path.parent_path() == TruePath(folder, kMarksFolder) ||
           path.native().ends_with(kDraftEnding);
}

uint8_t* RefuseImageName(const std::string& name, const char* owner) {
    MachineRefuse("\"%s\" belongs to %s", name.c_str(), owner);
    return nullptr;
}

PATH MarkPath(const FOLDER& folder, std::string name) {
    for (char& character : name) {
        if (character == '/') character = '_';
    }
    return folder.Path / kMarksFolder / name;
}

// Locks of the open file, since those can be looked at without taking them.
bool AskForLock(const OPEN_FILE& file, int command, struct flock* lock) {
    *lock = {};
    lock->l_type = F_WRLCK;
    return file && fcntl(file.Descriptor, command, lock) == 0;
}

bool IsLocked(const PATH& path) {
    struct flock lock;
    return AskForLock(OPEN_FILE(path, O_RDONLY), F_OFD_GETLK, &lock) && lock.l_type != F_UNLCK;
}

}  // namespace

std::string MachineUseFolder(const char* path) {
    std::error_code error;
    const PATH absolute = std::filesystem::absolute(path, error);
    if (!error) std::filesystem::create_directories(absolute / kMarksFolder, error);
    if (error) return std::string(path).append(": ").append(error.message());
    MachinePart<FOLDER>().Path = absolute;
    return {};
}

bool MachineHasFolder() { return !MachinePart<FOLDER>().Path.empty(); }

std::optional<std::string> MachineReadFile(const char* name) {
    FOLDER& folder = MachinePart<FOLDER>();
    if (!folder.Path.empty()) return ReadWhole(folder.Path / name);
    const std::lock_guard lock(folder.Mutex);
    const auto found = folder.Files.find(name);
    if (found == folder.Files.end()) return std::nullopt;
    return found->second;
}

bool MachineChangeFile(const char* name,
                       const std::function<bool(std::optional<std::string>& content)>& change) {
    FOLDER& folder = MachinePart<FOLDER>();
    const std::lock_guard thread_lock(folder.Mutex);
    if (folder.Path.empty()) {
        std::optional<std::string> content = MachineReadFile(name);
        if (change(content) && content) folder.Files[name] = *content;
        return true;
    }
    const OPEN_FILE process_lock = LockFolder(folder);
    if (!process_lock) return false;
    const PATH path = folder.Path / name;
    std::optional<std::string> content = ReadWhole(path);
    if (!content && !IsMissing(path)) return false;  // never replace what could not be read
    return !change(content) || !content || WriteWhole(path, *content);
}

void MachineAppendToFile(const char* name, std::string_view text) {
    WriteAll(OPEN_FILE(MachinePart<FOLDER>().Path / name, O_WRONLY | O_CREAT | O_APPEND), text);
}

uint8_t* MachineMapImage(MACHINE_DEVICE* device, const char* setting, size_t size,
                         void (*factory)(MACHINE_DEVICE* device, uint8_t* bytes, size_t size)) {
    if (MachineIsRefused()) return nullptr;  // a wrong line creates no file
    FOLDER& folder = MachinePart<FOLDER>();
    const std::lock_guard lock(folder.Mutex);
    const std::string part = PartName(device, setting);
    const std::string name = MachineTextSetting(device, setting, part.c_str());
    const PATH path = TruePath(folder, name);
    if (IsOwnFile(folder, path)) return RefuseImageName(name, "the machine itself");
    if (const auto found = folder.Images.find(path); found != folder.Images.end()) {
        const IMAGE& image = found->second;
        if (image.Part != part) return RefuseImageName(name, "another controller or part");
        return image.Size == size ? image.Bytes : RefuseImageSize(name, image.Size, size);
    }
    const FILL fill = [&](uint8_t* bytes) { factory(device, bytes, size); };
    uint8_t* bytes = folder.Path.empty() ? MakeImageInMemory(name, size, fill)
                                         : MapImageFile(folder, name, size, fill);
    if (bytes != nullptr) folder.Images[path] = {bytes, size, part};
    return bytes;
}

bool MachineTakeMark(const char* name) {
    FOLDER& folder = MachinePart<FOLDER>();
    const std::lock_guard lock(folder.Mutex);
    if (folder.Marks.contains(name)) return true;
    if (folder.Path.empty()) {
        return !folder.OtherMarks.contains(name) && folder.Marks.try_emplace(name).second;
    }
    OPEN_FILE file(MarkPath(folder, name), O_RDWR | O_CREAT);
    if (struct flock taken; !AskForLock(file, F_OFD_SETLK, &taken)) return false;
    folder.Marks.emplace(name, std::move(file));
    return true;
}

// The file stays: somebody may have opened it already and be about to lock it.
void MachineDropMark(const char* name) {
    FOLDER& folder = MachinePart<FOLDER>();
    const std::lock_guard lock(folder.Mutex);
    folder.Marks.erase(name);
}

bool MachineHoldsMark(const char* name) {
    FOLDER& folder = MachinePart<FOLDER>();
    const std::lock_guard lock(folder.Mutex);
    return folder.Marks.contains(name);
}

bool MachineMarkHeldElsewhere(const char* name) {
    FOLDER& folder = MachinePart<FOLDER>();
    const std::lock_guard lock(folder.Mutex);
    if (folder.Marks.contains(name)) return false;
    return folder.Path.empty() ? folder.OtherMarks.contains(name)
                               : IsLocked(MarkPath(folder, name));
}

uint32_t MachineCountMarks(std::string_view prefix) {
    FOLDER& folder = MachinePart<FOLDER>();
    const std::lock_guard lock(folder.Mutex);
    uint32_t count = 0;
    if (folder.Path.empty()) {
        for (const auto& [name, file] : folder.Marks) count += name.starts_with(prefix);
        for (const std::string& name : folder.OtherMarks) count += name.starts_with(prefix);
        return count;
    }
    std::error_code error;
    for (std::filesystem::directory_iterator file(folder.Path / kMarksFolder, error), end;
         !error && file != end; file.increment(error)) {
        count += file->path().filename().native().starts_with(prefix) && IsLocked(file->path());
    }
    return count;
}

void MachineOtherProcessHoldsMark(const char* name, bool holds) {
    FOLDER& folder = MachinePart<FOLDER>();
    const std::lock_guard lock(folder.Mutex);
    folder.OtherMarks.erase(name);
    if (holds) folder.OtherMarks.insert(name);
}

void MachineWaitForOtherProcess() {
    if (MachineHasFolder()) usleep(kPatienceWithOtherProcess);
}
