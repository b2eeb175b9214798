// Every PCI vendor, device and subsystem ID and every PHY identifier that the libraries know.
// A device is called after the last word of its display name; one without a name after its digits.
#pragma once
#include <cstdint>

constexpr uint16_t VEK_VENDOR_ID = 0x5456;
constexpr uint16_t VEK_SECOND_VENDOR_ID = 0x5457;
constexpr uint16_t VEK_ANY_ID = 0xFFFF;  // in filters and name tables

// 1 GbE (module 0).
constexpr uint16_t VEK_DEVICE_K301_T1 = 0x1014;
constexpr uint16_t VEK_DEVICE_K301_T2 = 0x1078;
constexpr uint16_t VEK_DEVICE_K306B_T1 = 0x107B;
constexpr uint16_t VEK_DEVICE_K302_F1 = 0x4040;
constexpr uint16_t VEK_DEVICE_K303_T1 = 0x4080;
constexpr uint16_t VEK_DEVICE_K303_F1 = 0x4081;
constexpr uint16_t VEK_DEVICE_K304_T1 = 0x40C0;
constexpr uint16_t VEK_DEVICE_K304_T2 = 0x40C1;
constexpr uint16_t VEK_DEVICE_K304_T3 = 0x40C2;
constexpr uint16_t VEK_DEVICE_K304_F1 = 0x40C3;
constexpr uint16_t VEK_DEVICE_K300_T1 = 0x4100;
constexpr uint16_t VEK_DEVICE_K300_T2 = 0x4101;
constexpr uint16_t VEK_DEVICE_K300_T3 = 0x4102;
constexpr uint16_t VEK_DEVICE_K300_T4 = 0x4103;
constexpr uint16_t VEK_DEVICE_K300_F1 = 0x4104;
constexpr uint16_t VEK_DEVICE_K305_T1 = 0x4140;
constexpr uint16_t VEK_DEVICE_K305_F1 = 0x4141;
constexpr uint16_t VEK_DEVICE_K305B_T1 = 0x4180;
constexpr uint16_t VEK_DEVICE_K305B_F1 = 0x4181;
constexpr uint16_t VEK_DEVICE_K305B_S1 = 0x4182;
constexpr uint16_t VEK_DEVICE_K306_T1 = 0x41C0;
constexpr uint16_t VEK_DEVICE_K306_T2 = 0x41C1;
constexpr uint16_t VEK_DEVICE_K306_F1 = 0x41C2;
constexpr uint16_t VEK_DEVICE_K306B_T2 = 0x4200;
constexpr uint16_t VEK_DEVICE_K306B_T3 = 0x4201;
constexpr uint16_t VEK_DEVICE_K306B_T4 = 0x4202;
constexpr uint16_t VEK_DEVICE_K306B_T5 = 0x4203;
constexpr uint16_t VEK_DEVICE_K306B_F1 = 0x4204;
constexpr uint16_t VEK_DEVICE_K306B_S1 = 0x4205;
constexpr uint16_t VEK_DEVICE_K301_T3 = 0x4240;
constexpr uint16_t VEK_DEVICE_K301B_T1 = 0x4280;
constexpr uint16_t VEK_DEVICE_K301B_T2 = 0x4281;
constexpr uint16_t VEK_DEVICE_K301B_T3 = 0x4282;
constexpr uint16_t VEK_DEVICE_K301B_T4 = 0x4283;
constexpr uint16_t VEK_DEVICE_K307_T1 = 0x42C0;
constexpr uint16_t VEK_DEVICE_K307_T2 = 0x42C1;
constexpr uint16_t VEK_DEVICE_K307B_T1 = 0x4300;
constexpr uint16_t VEK_DEVICE_K361_T1 = 0x4340;
constexpr uint16_t VEK_DEVICE_K361_T2 = 0x4341;
constexpr uint16_t VEK_DEVICE_K361_T3 = 0x4342;
constexpr uint16_t VEK_DEVICE_K361_T4 = 0x4343;
constexpr uint16_t VEK_DEVICE_K361_T5 = 0x4344;
constexpr uint16_t VEK_DEVICE_K361_F1 = 0x4345;
constexpr uint16_t VEK_DEVICE_K361_F2 = 0x4346;
constexpr uint16_t VEK_DEVICE_K361_F3 = 0x4347;
constexpr uint16_t VEK_DEVICE_K361_F4 = 0x4348;
constexpr uint16_t VEK_DEVICE_K361_S1 = 0x4349;
constexpr uint16_t VEK_DEVICE_K361_S2 = 0x434A;
constexpr uint16_t VEK_DEVICE_K361_S3 = 0x434B;
constexpr uint16_t VEK_DEVICE_K362_T1 = 0x4380;
constexpr uint16_t VEK_DEVICE_K362_T2 = 0x4381;
constexpr uint16_t VEK_DEVICE_K362_F1 = 0x4382;
constexpr uint16_t VEK_DEVICE_K362_S1 = 0x4383;
constexpr uint16_t VEK_DEVICE_K363_T1 = 0x43C0;
constexpr uint16_t VEK_DEVICE_K363_T2 = 0x43C1;
constexpr uint16_t VEK_DEVICE_K363_T3 = 0x43C2;
constexpr uint16_t VEK_DEVICE_K364_T1 = 0x4400;
constexpr uint16_t VEK_DEVICE_K364_T2 = 0x4401;
constexpr uint16_t VEK_DEVICE_K364_B1 = 0x4430;
constexpr uint16_t VEK_DEVICE_K333_T1 = 0x4440;
constexpr uint16_t VEK_DEVICE_K390_T1 = 0x4480;
constexpr uint16_t VEK_DEVICE_K390_T2 = 0x4481;
constexpr uint16_t VEK_DEVICE_K390_T3 = 0x4482;
constexpr uint16_t VEK_DEVICE_K390_S1 = 0x4483;
constexpr uint16_t VEK_DEVICE_QXV8_T1 = 0x44C0;
constexpr uint16_t VEK_DEVICE_QXV8_T2 = 0x44C1;
constexpr uint16_t VEK_DEVICE_QXV8_T3 = 0x44C2;
constexpr uint16_t VEK_DEVICE_QXV8_T4 = 0x44C3;
constexpr uint16_t VEK_DEVICE_QXV8_T5 = 0x44C4;
constexpr uint16_t VEK_DEVICE_QXV8_T6 = 0x44C5;
constexpr uint16_t VEK_DEVICE_QXV8_T7 = 0x44C6;
constexpr uint16_t VEK_DEVICE_QXV8_T8 = 0x44C7;
constexpr uint16_t VEK_DEVICE_QXV9_T1 = 0x4500;
constexpr uint16_t VEK_DEVICE_QXV9_T2 = 0x4501;
constexpr uint16_t VEK_DEVICE_QXV9_T3 = 0x4502;
constexpr uint16_t VEK_DEVICE_QXV9_T4 = 0x4503;
constexpr uint16_t VEK_DEVICE_QXV9_T5 = 0x4504;
constexpr uint16_t VEK_DEVICE_QXV9_T6 = 0x4505;
constexpr uint16_t VEK_DEVICE_QXV9_T7 = 0x4506;
constexpr uint16_t VEK_DEVICE_QXV9_T8 = 0x4507;
constexpr uint16_t VEK_DEVICE_QXV9_T9 = 0x4508;
constexpr uint16_t VEK_DEVICE_QXV9_T10 = 0x4509;
constexpr uint16_t VEK_DEVICE_QXV9_T11 = 0x450A;
constexpr uint16_t VEK_DEVICE_QXV9_B1 = 0x4530;
constexpr uint16_t VEK_DEVICE_QXV10_T1 = 0x4540;
constexpr uint16_t VEK_DEVICE_QXV10_T2 = 0x4541;
constexpr uint16_t VEK_DEVICE_QXV10_T3 = 0x4542;
constexpr uint16_t VEK_DEVICE_QXV10_T4 = 0x4543;
constexpr uint16_t VEK_DEVICE_QXV10_T5 = 0x4544;
constexpr uint16_t VEK_DEVICE_QXV10_B1 = 0x4570;
constexpr uint16_t VEK_DEVICE_ZWB1_T1 = 0x4580;
constexpr uint16_t VEK_DEVICE_ZWB1_T2 = 0x4581;
constexpr uint16_t VEK_DEVICE_ZWB1_T3 = 0x4582;
constexpr uint16_t VEK_DEVICE_ZWB1_T4 = 0x4583;
constexpr uint16_t VEK_DEVICE_ZWB1_T5 = 0x4584;
constexpr uint16_t VEK_DEVICE_ZWB1_T6 = 0x4585;
constexpr uint16_t VEK_DEVICE_ZWB2_T1 = 0x45C0;
constexpr uint16_t VEK_DEVICE_ZWB2_T2 = 0x45C1;
constexpr uint16_t VEK_DEVICE_ZWBD_T1 = 0x4600;
constexpr uint16_t VEK_DEVICE_ZWBD_T2 = 0x4601;
constexpr uint16_t VEK_DEVICE_ZWBD_T3 = 0x4602;
constexpr uint16_t VEK_DEVICE_ZWBD_T4 = 0x4603;
constexpr uint16_t VEK_DEVICE_ZWBD_T5 = 0x4604;
constexpr uint16_t VEK_DEVICE_ZWBD_T6 = 0x4605;
constexpr uint16_t VEK_DEVICE_ZWBD_T7 = 0x4606;
constexpr uint16_t VEK_DEVICE_ZWBD_T8 = 0x4607;
constexpr uint16_t VEK_DEVICE_ZWBR_T1 = 0x4640;
constexpr uint16_t VEK_DEVICE_ZWBR_T2 = 0x4641;
constexpr uint16_t VEK_DEVICE_ZWBR_T3 = 0x4642;
constexpr uint16_t VEK_DEVICE_ZWBR_T4 = 0x4643;
constexpr uint16_t VEK_DEVICE_ZWBR_T5 = 0x4644;
constexpr uint16_t VEK_DEVICE_ZWBR_T6 = 0x4645;
constexpr uint16_t VEK_DEVICE_ZWBR_T7 = 0x4646;
constexpr uint16_t VEK_DEVICE_ZWBR_T8 = 0x4647;
constexpr uint16_t VEK_DEVICE_ZWBR_T9 = 0x4648;
constexpr uint16_t VEK_DEVICE_K365_T1 = 0x4680;
constexpr uint16_t VEK_DEVICE_K365_T2 = 0x4681;
constexpr uint16_t VEK_DEVICE_K365_T3 = 0x4682;
constexpr uint16_t VEK_DEVICE_K365_T4 = 0x4683;
constexpr uint16_t VEK_DEVICE_K365_F1 = 0x4684;
constexpr uint16_t VEK_DEVICE_K365_S1 = 0x4685;
constexpr uint16_t VEK_DEVICE_K365_B1 = 0x46B0;
constexpr uint16_t VEK_DEVICE_K366_T1 = 0x46C0;
constexpr uint16_t VEK_DEVICE_K366_T2 = 0x46C1;
constexpr uint16_t VEK_DEVICE_K366_T3 = 0x46C2;
constexpr uint16_t VEK_DEVICE_K366_T4 = 0x46C3;
constexpr uint16_t VEK_DEVICE_K366_F1 = 0x46C4;
constexpr uint16_t VEK_DEVICE_K366_F2 = 0x46C5;
constexpr uint16_t VEK_DEVICE_K366_S1 = 0x46C6;
constexpr uint16_t VEK_DEVICE_K366_S2 = 0x46C7;
constexpr uint16_t VEK_DEVICE_K366_B1 = 0x46F0;
constexpr uint16_t VEK_DEVICE_K330_T1 = 0x4700;
constexpr uint16_t VEK_DEVICE_K330_T2 = 0x4701;
constexpr uint16_t VEK_DEVICE_K330_T3 = 0x4702;
constexpr uint16_t VEK_DEVICE_K330_T4 = 0x4703;
constexpr uint16_t VEK_DEVICE_K330_F1 = 0x4704;
constexpr uint16_t VEK_DEVICE_K330_F2 = 0x4705;
constexpr uint16_t VEK_DEVICE_K330_S1 = 0x4706;
constexpr uint16_t VEK_DEVICE_K330_S2 = 0x4707;
constexpr uint16_t VEK_DEVICE_K330_G1 = 0x4708;
constexpr uint16_t VEK_DEVICE_K330_K1 = 0x4709;
constexpr uint16_t VEK_DEVICE_K330_K2 = 0x470A;
constexpr uint16_t VEK_DEVICE_K330_B1 = 0x4730;
constexpr uint16_t VEK_DEVICE_K330_B2 = 0x4731;
constexpr uint16_t VEK_DEVICE_K475_T1 = 0x4740;
constexpr uint16_t VEK_DEVICE_K475_T2 = 0x4741;
constexpr uint16_t VEK_DEVICE_K475_T3 = 0x4742;
constexpr uint16_t VEK_DEVICE_K475_T4 = 0x4743;
constexpr uint16_t VEK_DEVICE_K475_F1 = 0x4744;
constexpr uint16_t VEK_DEVICE_K475_S1 = 0x4745;
constexpr uint16_t VEK_DEVICE_K475_G1 = 0x4746;
constexpr uint16_t VEK_DEVICE_K475_B1 = 0x4770;
constexpr uint16_t VEK_DEVICE_K476_K1 = 0x4780;
constexpr uint16_t VEK_DEVICE_K476_K2 = 0x4781;
constexpr uint16_t VEK_DEVICE_K476_G1 = 0x4782;
constexpr uint16_t VEK_DEVICE_K476_T1 = 0x4783;
constexpr uint16_t VEK_DEVICE_K461_T1 = 0x47C0;
constexpr uint16_t VEK_DEVICE_K461_T2 = 0x47C1;
constexpr uint16_t VEK_DEVICE_K461_T3 = 0x47C2;
constexpr uint16_t VEK_DEVICE_K461_T4 = 0x47C3;
constexpr uint16_t VEK_DEVICE_K461_T5 = 0x47C4;
constexpr uint16_t VEK_DEVICE_K461_F1 = 0x47C5;
constexpr uint16_t VEK_DEVICE_K461_S1 = 0x47C6;
constexpr uint16_t VEK_DEVICE_K461_G1 = 0x47C7;
constexpr uint16_t VEK_DEVICE_K461_N1 = 0x47C8;
constexpr uint16_t VEK_DEVICE_K461_B1 = 0x47F0;
constexpr uint16_t VEK_DEVICE_K462_T1 = 0x4800;
constexpr uint16_t VEK_DEVICE_K462_T2 = 0x4801;
constexpr uint16_t VEK_DEVICE_K462_T3 = 0x4802;
constexpr uint16_t VEK_DEVICE_K366_V1 = 0x4840;
constexpr uint16_t VEK_DEVICE_K366_V2 = 0x4841;
constexpr uint16_t VEK_DEVICE_K475_V1 = 0x4880;
constexpr uint16_t VEK_DEVICE_K475_V2 = 0x4881;

// 100 Mb (module 1).
constexpr uint16_t VEK_DEVICE_K200_T1 = 0x1209;
constexpr uint16_t VEK_DEVICE_K202_T1 = 0x2459;
constexpr uint16_t VEK_DEVICE_K202_T2 = 0x245D;
constexpr uint16_t VEK_DEVICE_K200_T2 = 0x5000;
constexpr uint16_t VEK_DEVICE_K200_T3 = 0x5001;
constexpr uint16_t VEK_DEVICE_K200_T4 = 0x5002;
constexpr uint16_t VEK_DEVICE_K200_T5 = 0x5003;
constexpr uint16_t VEK_DEVICE_K203_T1 = 0x50C0;
constexpr uint16_t VEK_DEVICE_K203_T2 = 0x50C1;
constexpr uint16_t VEK_DEVICE_K203_T3 = 0x50C2;
constexpr uint16_t VEK_DEVICE_K203_T4 = 0x50C3;
constexpr uint16_t VEK_DEVICE_K203_T5 = 0x50C4;
constexpr uint16_t VEK_DEVICE_K204_T1 = 0x5100;
constexpr uint16_t VEK_DEVICE_K204_T2 = 0x5101;
constexpr uint16_t VEK_DEVICE_K204_T3 = 0x5102;
constexpr uint16_t VEK_DEVICE_K204_T4 = 0x5103;
constexpr uint16_t VEK_DEVICE_K204_T5 = 0x5104;
constexpr uint16_t VEK_DEVICE_K204_T6 = 0x5105;
constexpr uint16_t VEK_DEVICE_K205_T1 = 0x5140;
constexpr uint16_t VEK_DEVICE_K205_T2 = 0x5141;
constexpr uint16_t VEK_DEVICE_K205_T3 = 0x5142;
constexpr uint16_t VEK_DEVICE_K205_T4 = 0x5143;
constexpr uint16_t VEK_DEVICE_K205_T5 = 0x5144;
constexpr uint16_t VEK_DEVICE_K205_T6 = 0x5145;
constexpr uint16_t VEK_DEVICE_K205_T7 = 0x5146;
constexpr uint16_t VEK_DEVICE_K205_T8 = 0x5147;
constexpr uint16_t VEK_DEVICE_K206_T1 = 0x5180;
constexpr uint16_t VEK_DEVICE_K206_T2 = 0x5181;
constexpr uint16_t VEK_DEVICE_K206_T3 = 0x5182;
constexpr uint16_t VEK_DEVICE_K206_T4 = 0x5183;
constexpr uint16_t VEK_DEVICE_K206_T5 = 0x5184;
constexpr uint16_t VEK_DEVICE_K206_T6 = 0x5185;
constexpr uint16_t VEK_DEVICE_K206_T7 = 0x5186;
constexpr uint16_t VEK_DEVICE_K206_T8 = 0x5187;
constexpr uint16_t VEK_DEVICE_K207_T1 = 0x51C0;
constexpr uint16_t VEK_DEVICE_K207_T2 = 0x51C1;
constexpr uint16_t VEK_DEVICE_K207_T3 = 0x51C2;
constexpr uint16_t VEK_DEVICE_K207_T4 = 0x51C3;
constexpr uint16_t VEK_DEVICE_K207_T5 = 0x51C4;
constexpr uint16_t VEK_DEVICE_K207_T6 = 0x51C5;
constexpr uint16_t VEK_DEVICE_K207_T7 = 0x51C6;

// First-generation 10 GbE (module 2).
constexpr uint16_t VEK_DEVICE_V120_F1 = 0x6000;
constexpr uint16_t VEK_DEVICE_V120_F2 = 0x6001;
constexpr uint16_t VEK_DEVICE_V120_F3 = 0x6002;
constexpr uint16_t VEK_DEVICE_V120_F4 = 0x6003;

// 10 GbE (module 3).
constexpr uint16_t VEK_DEVICE_V128_F1 = 0x10C7;
constexpr uint16_t VEK_DEVICE_V128_F2 = 0x10C8;
constexpr uint16_t VEK_DEVICE_V129_V1 = 0x10ED;
constexpr uint16_t VEK_DEVICE_V129_P1 = 0x10FB;
constexpr uint16_t VEK_DEVICE_V129_K1 = 0x10FC;
constexpr uint16_t VEK_DEVICE_V345_T1 = 0x1306;
constexpr uint16_t VEK_DEVICE_V345_T2 = 0x1307;
constexpr uint16_t VEK_DEVICE_V344_V1 = 0x1515;
constexpr uint16_t VEK_DEVICE_V129_V2 = 0x152E;
constexpr uint16_t VEK_DEVICE_V344_V2 = 0x1530;
constexpr uint16_t VEK_DEVICE_V129_P2 = 0x154A;
constexpr uint16_t VEK_DEVICE_V129_F1 = 0x155C;
constexpr uint16_t VEK_DEVICE_V344_T4 = 0x155D;
constexpr uint16_t VEK_DEVICE_V345X_P1 = 0x15AC;
constexpr uint16_t VEK_DEVICE_V345X_T1 = 0x15AD;
constexpr uint16_t VEK_DEVICE_V345A_T1 = 0x15C8;
constexpr uint16_t VEK_DEVICE_V345A_P2 = 0x15CE;
constexpr uint16_t VEK_DEVICE_V128_K1 = 0x7040;
constexpr uint16_t VEK_DEVICE_V128_K2 = 0x7041;
constexpr uint16_t VEK_DEVICE_V128_F3 = 0x7042;
constexpr uint16_t VEK_DEVICE_V128_P1 = 0x7043;
constexpr uint16_t VEK_DEVICE_V128_D1 = 0x7044;
constexpr uint16_t VEK_DEVICE_V128_F4 = 0x7045;
constexpr uint16_t VEK_DEVICE_V128_T1 = 0x7046;
constexpr uint16_t VEK_DEVICE_V128_T2 = 0x7047;
constexpr uint16_t VEK_DEVICE_V128_C1 = 0x7048;
constexpr uint16_t VEK_DEVICE_V128_C2 = 0x7049;
constexpr uint16_t VEK_DEVICE_V129_P3 = 0x7080;
constexpr uint16_t VEK_DEVICE_V129_P4 = 0x7081;
constexpr uint16_t VEK_DEVICE_V129_P5 = 0x7082;
constexpr uint16_t VEK_DEVICE_V129_P6 = 0x7083;
constexpr uint16_t VEK_DEVICE_V129_F2 = 0x7084;
constexpr uint16_t VEK_DEVICE_V129_Q1 = 0x7085;
constexpr uint16_t VEK_DEVICE_V129_T1 = 0x7086;
constexpr uint16_t VEK_DEVICE_V129_T2 = 0x7087;
constexpr uint16_t VEK_DEVICE_V129_K2 = 0x7088;
constexpr uint16_t VEK_DEVICE_V129_K3 = 0x7089;
constexpr uint16_t VEK_DEVICE_V129_K4 = 0x708A;
constexpr uint16_t VEK_DEVICE_V129_K5 = 0x708B;
constexpr uint16_t VEK_DEVICE_V129_K6 = 0x708C;
constexpr uint16_t VEK_DEVICE_V129_K7 = 0x708D;
constexpr uint16_t VEK_DEVICE_V129_C1 = 0x708E;
constexpr uint16_t VEK_DEVICE_V344_T1 = 0x7100;
constexpr uint16_t VEK_DEVICE_V344_T2 = 0x7101;
constexpr uint16_t VEK_DEVICE_V344_T3 = 0x7102;
constexpr uint16_t VEK_DEVICE_V345_T3 = 0x7180;
constexpr uint16_t VEK_DEVICE_V345X_K1 = 0x71C0;
constexpr uint16_t VEK_DEVICE_V345X_K2 = 0x71C1;
constexpr uint16_t VEK_DEVICE_V345X_K3 = 0x71C2;
constexpr uint16_t VEK_DEVICE_V345X_T2 = 0x71C3;
constexpr uint16_t VEK_DEVICE_V345A_K1 = 0x7200;
constexpr uint16_t VEK_DEVICE_V345A_K2 = 0x7201;
constexpr uint16_t VEK_DEVICE_V345A_P1 = 0x7202;
constexpr uint16_t VEK_DEVICE_V345A_G1 = 0x7203;
constexpr uint16_t VEK_DEVICE_V345A_G2 = 0x7204;
constexpr uint16_t VEK_DEVICE_V345A_F1 = 0x7205;
constexpr uint16_t VEK_DEVICE_V345A_F2 = 0x7206;
constexpr uint16_t VEK_DEVICE_V345A_T2 = 0x7207;
constexpr uint16_t VEK_DEVICE_V345A_T3 = 0x7208;
constexpr uint16_t VEK_DEVICE_V345A_U1 = 0x7209;
constexpr uint16_t VEK_DEVICE_V345A_U2 = 0x720A;
constexpr uint16_t VEK_DEVICE_V345_V1 = 0x7240;
constexpr uint16_t VEK_DEVICE_V345_V2 = 0x7241;
constexpr uint16_t VEK_DEVICE_V345X_V1 = 0x7280;
constexpr uint16_t VEK_DEVICE_V345X_V2 = 0x7281;
constexpr uint16_t VEK_DEVICE_V345A_V1 = 0x72C0;
constexpr uint16_t VEK_DEVICE_V345A_V2 = 0x72C1;
constexpr uint16_t VEK_DEVICE_V129_B1 = 0xF302;
constexpr uint16_t VEK_DEVICE_V344_B1 = 0xF304;
constexpr uint16_t VEK_DEVICE_V345_B1 = 0xF306;
constexpr uint16_t VEK_DEVICE_V345X_B1 = 0xF307;
constexpr uint16_t VEK_DEVICE_V345A_B1 = 0xF308;

// Cluster adapters (module 4), under the second vendor ID.
constexpr uint16_t VEK_DEVICE_MOX10_T1 = 0x8000;
constexpr uint16_t VEK_DEVICE_MOX10_P1 = 0x8001;

// 40 GbE (module 5).
constexpr uint16_t VEK_DEVICE_R862_B1 = 0x154B;
constexpr uint16_t VEK_DEVICE_154C = 0x154C;
constexpr uint16_t VEK_DEVICE_R862_P1 = 0x1572;
constexpr uint16_t VEK_DEVICE_R862_P2 = 0x1573;
constexpr uint16_t VEK_DEVICE_R862_P3 = 0x1574;
constexpr uint16_t VEK_DEVICE_R862_Q1 = 0x1580;
constexpr uint16_t VEK_DEVICE_R862_Q2 = 0x1581;
constexpr uint16_t VEK_DEVICE_R862_Q3 = 0x1582;
constexpr uint16_t VEK_DEVICE_R862_Q4 = 0x1583;
constexpr uint16_t VEK_DEVICE_R862_Q5 = 0x1584;
constexpr uint16_t VEK_DEVICE_R862_Q6 = 0x1585;
constexpr uint16_t VEK_DEVICE_R862_T1 = 0x1586;
constexpr uint16_t VEK_DEVICE_R862_K1 = 0x1587;
constexpr uint16_t VEK_DEVICE_R862_K2 = 0x1588;
constexpr uint16_t VEK_DEVICE_R862_T2 = 0x1589;
constexpr uint16_t VEK_DEVICE_R864_P1 = 0x158A;
constexpr uint16_t VEK_DEVICE_R864_P2 = 0x158B;
constexpr uint16_t VEK_DEVICE_R863_P1 = 0x374C;
constexpr uint16_t VEK_DEVICE_R863_P2 = 0x37CC;
constexpr uint16_t VEK_DEVICE_R863_P3 = 0x37CE;
constexpr uint16_t VEK_DEVICE_R863_P4 = 0x37CF;
constexpr uint16_t VEK_DEVICE_R863_P5 = 0x37D0;
constexpr uint16_t VEK_DEVICE_R863_T1 = 0x37D1;
constexpr uint16_t VEK_DEVICE_R863_T2 = 0x37D2;
constexpr uint16_t VEK_DEVICE_R863_P6 = 0x37D3;
constexpr uint16_t VEK_DEVICE_R863_B1 = 0xF0A2;
constexpr uint16_t VEK_DEVICE_F0A3 = 0xF0A3;
constexpr uint16_t VEK_DEVICE_R862_B2 = 0xFAFA;

// Switch (module 6).
constexpr uint16_t VEK_DEVICE_JOR64_H1 = 0xA000;
constexpr uint16_t VEK_DEVICE_JOR64_H2 = 0xA001;
constexpr uint16_t VEK_DEVICE_JOR64_H3 = 0xA002;
constexpr uint16_t VEK_DEVICE_JOR64_V1 = 0xA003;

// 100 GbE (module 7).
constexpr uint16_t VEK_DEVICE_QLT100_P1 = 0xB000;
constexpr uint16_t VEK_DEVICE_B001 = 0xB001;

// Functions that no module serves.
constexpr uint16_t VEK_DEVICE_MF_1 = 0x1085;
constexpr uint16_t VEK_DEVICE_MF_2 = 0x108A;
constexpr uint16_t VEK_DEVICE_MF_3 = 0x108B;
constexpr uint16_t VEK_DEVICE_MF_4 = 0x108C;
constexpr uint16_t VEK_DEVICE_IA_1 = 0x1A38;
constexpr uint16_t VEK_DEVICE_C000 = 0xC000;
constexpr uint16_t VEK_DEVICE_C001 = 0xC001;
constexpr uint16_t VEK_DEVICE_C002 = 0xC002;
constexpr uint16_t VEK_DEVICE_C003 = 0xC003;
constexpr uint16_t VEK_DEVICE_C004 = 0xC004;
constexpr uint16_t VEK_DEVICE_C040 = 0xC040;
constexpr uint16_t VEK_DEVICE_C041 = 0xC041;
constexpr uint16_t VEK_DEVICE_C042 = 0xC042;
constexpr uint16_t VEK_DEVICE_C043 = 0xC043;
constexpr uint16_t VEK_DEVICE_C044 = 0xC044;
constexpr uint16_t VEK_DEVICE_C080 = 0xC080;
constexpr uint16_t VEK_DEVICE_C081 = 0xC081;
constexpr uint16_t VEK_DEVICE_C082 = 0xC082;
constexpr uint16_t VEK_DEVICE_C083 = 0xC083;
// The bridges of the ZWB chipsets have every ID from the first of these to the second.
constexpr uint16_t VEK_DEVICE_C0C0 = 0xC0C0;
constexpr uint16_t VEK_DEVICE_C0DF = 0xC0DF;

// Subsystem IDs that select a behaviour.
constexpr uint16_t VEK_SUBVENDOR_K200_F1 = 0x0E11;
constexpr uint16_t VEK_SUBSYSTEM_K200_F1 = 0xB0E1;
constexpr uint16_t VEK_SUBVENDOR_K306B_T1D = 0x1028;
constexpr uint16_t VEK_SUBSYSTEM_K306B_T1D = 0x018A;
constexpr uint16_t VEK_SUBVENDOR_WITHOUT_WAKE_UP_TEST = 0x4F45;
constexpr uint16_t VEK_SUBSYSTEM_MINI_PCI_FIRST = 0x4D00;
constexpr uint16_t VEK_SUBSYSTEM_MINI_PCI_LAST = 0x4D0F;

// The high words of PHY identifiers.
constexpr uint16_t VEK_PHY_VENDOR_0013 = 0x0013;
constexpr uint16_t VEK_PHY_VENDOR_OWN_FIRST = 0x0015;
constexpr uint16_t VEK_PHY_VENDOR_QLX = 0x002B;
constexpr uint16_t VEK_PHY_VENDOR_K368 = 0x004D;
constexpr uint16_t VEK_PHY_VENDOR_TNX = 0x00A1;
constexpr uint16_t VEK_PHY_VENDOR_M88 = 0x0141;
constexpr uint16_t VEK_PHY_VENDOR_OWN_SECOND = 0x0151;
constexpr uint16_t VEK_PHY_VENDOR_NL = 0x0342;
constexpr uint16_t VEK_PHY_VENDOR_03A1 = 0x03A1;

// PHY identifiers, and the maker codes of pluggable modules.
constexpr uint32_t VEK_PHY_ID_FAST_FIRST = 0x00154061;
constexpr uint32_t VEK_PHY_ID_FAST_THIRD = 0x00154070;
constexpr uint32_t VEK_PHY_ID_OVQ = 0x00154100;
constexpr uint32_t VEK_PHY_ID_OVQ3 = 0x00154110;
constexpr uint32_t VEK_PHY_ID_OVQ3_B = 0x00154111;
constexpr uint32_t VEK_PHY_ID_YAL_FIRST = 0x00154200;
constexpr uint32_t VEK_PHY_ID_YAL_SECOND = 0x00154210;
constexpr uint32_t VEK_PHY_ID_YAL_THIRD = 0x00154220;
constexpr uint32_t VEK_PHY_ID_YAL_FOURTH = 0x00154230;
constexpr uint32_t VEK_PHY_ID_MODULE_00176A = 0x00176A00;
constexpr uint32_t VEK_PHY_ID_QLX = 0x002B0100;
constexpr uint32_t VEK_PHY_ID_MODULE_004076 = 0x00407600;
constexpr uint32_t VEK_PHY_ID_0043A400 = 0x0043A400;
constexpr uint32_t VEK_PHY_ID_FAST_SECOND = 0x004DD061;
constexpr uint32_t VEK_PHY_ID_K368 = 0x004DD200;
constexpr uint32_t VEK_PHY_ID_K368_B = 0x004DD201;
constexpr uint32_t VEK_PHY_ID_K368_C = 0x004DD202;
constexpr uint32_t VEK_PHY_ID_K368_D = 0x004DD210;
constexpr uint32_t VEK_PHY_ID_MODULE_OWN = 0x00545600;
constexpr uint32_t VEK_PHY_ID_MODULE_009065 = 0x00906500;
constexpr uint32_t VEK_PHY_ID_TNX = 0x00A19410;
constexpr uint32_t VEK_PHY_ID_NZ52T = 0x01410C00;
constexpr uint32_t VEK_PHY_ID_M88_C20 = 0x01410C20;
constexpr uint32_t VEK_PHY_ID_M88_C30 = 0x01410C30;
constexpr uint32_t VEK_PHY_ID_M88_C50 = 0x01410C50;
constexpr uint32_t VEK_PHY_ID_M88_C90 = 0x01410C90;
constexpr uint32_t VEK_PHY_ID_M88_CC0 = 0x01410CC0;
constexpr uint32_t VEK_PHY_ID_M88_CD0 = 0x01410CD0;
constexpr uint32_t VEK_PHY_ID_M88_DC0 = 0x01410DC0;
constexpr uint32_t VEK_PHY_ID_M88E1512 = 0x01410DD0;
constexpr uint32_t VEK_PHY_ID_M88_DF0 = 0x01410DF0;
constexpr uint32_t VEK_PHY_ID_M88E1543 = 0x01410EA0;
constexpr uint32_t VEK_PHY_ID_M88E1543_B = 0x01410EA2;
constexpr uint32_t VEK_PHY_ID_K273 = 0x01410F00;
constexpr uint32_t VEK_PHY_ID_QNL = 0x01410F10;
constexpr uint32_t VEK_PHY_ID_QNL_B = 0x01410F11;
constexpr uint32_t VEK_PHY_ID_K367 = 0x01515800;
constexpr uint32_t VEK_PHY_ID_K367_B = 0x01515801;
constexpr uint32_t VEK_PHY_ID_K367_C = 0x01515802;
constexpr uint32_t VEK_PHY_ID_K367_D = 0x01515803;
constexpr uint32_t VEK_PHY_ID_K369 = 0x01515810;
constexpr uint32_t VEK_PHY_ID_K467 = 0x01515820;
constexpr uint32_t VEK_PHY_ID_K330_INTERNAL = 0x01515830;
constexpr uint32_t VEK_PHY_ID_K475_INTERNAL = 0x01515840;
constexpr uint32_t VEK_PHY_ID_V344 = 0x01515900;
constexpr uint32_t VEK_PHY_ID_V345 = 0x01515910;
constexpr uint32_t VEK_PHY_ID_V348 = 0x01515920;
constexpr uint32_t VEK_PHY_ID_R862_T1 = 0x01515930;
constexpr uint32_t VEK_PHY_ID_V345X = 0x01515940;
constexpr uint32_t VEK_PHY_ID_V345A = 0x01515950;
constexpr uint32_t VEK_PHY_ID_MOXEL = 0x01515A00;
constexpr uint32_t VEK_PHY_ID_NL = 0x03429050;
constexpr uint32_t VEK_PHY_ID_03A1B420 = 0x03A1B420;

// A switch takes no case twice: an ID that is given twice does not compile. Name a new one here
// too.
constexpr bool VekIsKnownDeviceId(uint16_t id) {
    switch (id) {
        // clang-format off
        case VEK_DEVICE_K301_T1: case VEK_DEVICE_K301_T2: case VEK_DEVICE_K306B_T1:
        case VEK_DEVICE_K302_F1: case VEK_DEVICE_K303_T1: case VEK_DEVICE_K303_F1:
        case VEK_DEVICE_K304_T1: case VEK_DEVICE_K304_T2: case VEK_DEVICE_K304_T3:
        case VEK_DEVICE_K304_F1: case VEK_DEVICE_K300_T1: case VEK_DEVICE_K300_T2:
        case VEK_DEVICE_K300_T3: case VEK_DEVICE_K300_T4: case VEK_DEVICE_K300_F1:
        case VEK_DEVICE_K305_T1: case VEK_DEVICE_K305_F1: case VEK_DEVICE_K305B_T1:
        case VEK_DEVICE_K305B_F1: case VEK_DEVICE_K305B_S1: case VEK_DEVICE_K306_T1:
        case VEK_DEVICE_K306_T2: case VEK_DEVICE_K306_F1: case VEK_DEVICE_K306B_T2:
        case VEK_DEVICE_K306B_T3: case VEK_DEVICE_K306B_T4: case VEK_DEVICE_K306B_T5:
        case VEK_DEVICE_K306B_F1: case VEK_DEVICE_K306B_S1: case VEK_DEVICE_K301_T3:
        case VEK_DEVICE_K301B_T1: case VEK_DEVICE_K301B_T2: case VEK_DEVICE_K301B_T3:
        case VEK_DEVICE_K301B_T4: case VEK_DEVICE_K307_T1: case VEK_DEVICE_K307_T2:
        case VEK_DEVICE_K307B_T1: case VEK_DEVICE_K361_T1: case VEK_DEVICE_K361_T2:
        case VEK_DEVICE_K361_T3: case VEK_DEVICE_K361_T4: case VEK_DEVICE_K361_T5:
        case VEK_DEVICE_K361_F1: case VEK_DEVICE_K361_F2: case VEK_DEVICE_K361_F3:
        case VEK_DEVICE_K361_F4: case VEK_DEVICE_K361_S1: case VEK_DEVICE_K361_S2:
        case VEK_DEVICE_K361_S3: case VEK_DEVICE_K362_T1: case VEK_DEVICE_K362_T2:
        case VEK_DEVICE_K362_F1: case VEK_DEVICE_K362_S1: case VEK_DEVICE_K363_T1:
        case VEK_DEVICE_K363_T2: case VEK_DEVICE_K363_T3: case VEK_DEVICE_K364_T1:
        case VEK_DEVICE_K364_T2: case VEK_DEVICE_K364_B1: case VEK_DEVICE_K333_T1:
        case VEK_DEVICE_K390_T1: case VEK_DEVICE_K390_T2: case VEK_DEVICE_K390_T3:
        case VEK_DEVICE_K390_S1: case VEK_DEVICE_QXV8_T1: case VEK_DEVICE_QXV8_T2:
        case VEK_DEVICE_QXV8_T3: case VEK_DEVICE_QXV8_T4: case VEK_DEVICE_QXV8_T5:
        case VEK_DEVICE_QXV8_T6: case VEK_DEVICE_QXV8_T7: case VEK_DEVICE_QXV8_T8:
        case VEK_DEVICE_QXV9_T1: case VEK_DEVICE_QXV9_T2: case VEK_DEVICE_QXV9_T3:
        case VEK_DEVICE_QXV9_T4: case VEK_DEVICE_QXV9_T5: case VEK_DEVICE_QXV9_T6:
        case VEK_DEVICE_QXV9_T7: case VEK_DEVICE_QXV9_T8: case VEK_DEVICE_QXV9_T9:
        case VEK_DEVICE_QXV9_T10: case VEK_DEVICE_QXV9_T11: case VEK_DEVICE_QXV9_B1:
        case VEK_DEVICE_QXV10_T1: case VEK_DEVICE_QXV10_T2: case VEK_DEVICE_QXV10_T3:
        case VEK_DEVICE_QXV10_T4: case VEK_DEVICE_QXV10_T5: case VEK_DEVICE_QXV10_B1:
        case VEK_DEVICE_ZWB1_T1: case VEK_DEVICE_ZWB1_T2: case VEK_DEVICE_ZWB1_T3:
        case VEK_DEVICE_ZWB1_T4: case VEK_DEVICE_ZWB1_T5: case VEK_DEVICE_ZWB1_T6:
        case VEK_DEVICE_ZWB2_T1: case VEK_DEVICE_ZWB2_T2: case VEK_DEVICE_ZWBD_T1:
        case VEK_DEVICE_ZWBD_T2: case VEK_DEVICE_ZWBD_T3: case VEK_DEVICE_ZWBD_T4:
        case VEK_DEVICE_ZWBD_T5: case VEK_DEVICE_ZWBD_T6: case VEK_DEVICE_ZWBD_T7:
        case VEK_DEVICE_ZWBD_T8: case VEK_DEVICE_ZWBR_T1: case VEK_DEVICE_ZWBR_T2:
        case VEK_DEVICE_ZWBR_T3: case VEK_DEVICE_ZWBR_T4: case VEK_DEVICE_ZWBR_T5:
        case VEK_DEVICE_ZWBR_T6: case VEK_DEVICE_ZWBR_T7: case VEK_DEVICE_ZWBR_T8:
        case VEK_DEVICE_ZWBR_T9: case VEK_DEVICE_K365_T1: case VEK_DEVICE_K365_T2:
        case VEK_DEVICE_K365_T3: case VEK_DEVICE_K365_T4: case VEK_DEVICE_K365_F1:
        case VEK_DEVICE_K365_S1: case VEK_DEVICE_K365_B1: case VEK_DEVICE_K366_T1:
        case VEK_DEVICE_K366_T2: case VEK_DEVICE_K366_T3: case VEK_DEVICE_K366_T4:
        case VEK_DEVICE_K366_F1: case VEK_DEVICE_K366_F2: case VEK_DEVICE_K366_S1:
        case VEK_DEVICE_K366_S2: case VEK_DEVICE_K366_B1: case VEK_DEVICE_K330_T1:
        case VEK_DEVICE_K330_T2: case VEK_DEVICE_K330_T3: case VEK_DEVICE_K330_T4:
        case VEK_DEVICE_K330_F1: case VEK_DEVICE_K330_F2: case VEK_DEVICE_K330_S1:
        case VEK_DEVICE_K330_S2: case VEK_DEVICE_K330_G1: case VEK_DEVICE_K330_K1:
        case VEK_DEVICE_K330_K2: case VEK_DEVICE_K330_B1: case VEK_DEVICE_K330_B2:
        case VEK_DEVICE_K475_T1: case VEK_DEVICE_K475_T2: case VEK_DEVICE_K475_T3:
        case VEK_DEVICE_K475_T4: case VEK_DEVICE_K475_F1: case VEK_DEVICE_K475_S1:
        case VEK_DEVICE_K475_G1: case VEK_DEVICE_K475_B1: case VEK_DEVICE_K476_K1:
        case VEK_DEVICE_K476_K2: case VEK_DEVICE_K476_G1: case VEK_DEVICE_K476_T1:
        case VEK_DEVICE_K461_T1: case VEK_DEVICE_K461_T2: case VEK_DEVICE_K461_T3:
        case VEK_DEVICE_K461_T4: case VEK_DEVICE_K461_T5: case VEK_DEVICE_K461_F1:
        case VEK_DEVICE_K461_S1: case VEK_DEVICE_K461_G1: case VEK_DEVICE_K461_N1:
        case VEK_DEVICE_K461_B1: case VEK_DEVICE_K462_T1: case VEK_DEVICE_K462_T2:
        case VEK_DEVICE_K462_T3: case VEK_DEVICE_K366_V1: case VEK_DEVICE_K366_V2:
        case VEK_DEVICE_K475_V1: case VEK_DEVICE_K475_V2: case VEK_DEVICE_K200_T1:
        case VEK_DEVICE_K202_T1: case VEK_DEVICE_K202_T2: case VEK_DEVICE_K200_T2:
        case VEK_DEVICE_K200_T3: case VEK_DEVICE_K200_T4: case VEK_DEVICE_K200_T5:
        case VEK_DEVICE_K203_T1: case VEK_DEVICE_K203_T2: case VEK_DEVICE_K203_T3:
        case VEK_DEVICE_K203_T4: case VEK_DEVICE_K203_T5: case VEK_DEVICE_K204_T1:
        case VEK_DEVICE_K204_T2: case VEK_DEVICE_K204_T3: case VEK_DEVICE_K204_T4:
        case VEK_DEVICE_K204_T5: case VEK_DEVICE_K204_T6: case VEK_DEVICE_K205_T1:
        case VEK_DEVICE_K205_T2: case VEK_DEVICE_K205_T3: case VEK_DEVICE_K205_T4:
        case VEK_DEVICE_K205_T5: case VEK_DEVICE_K205_T6: case VEK_DEVICE_K205_T7:
        case VEK_DEVICE_K205_T8: case VEK_DEVICE_K206_T1: case VEK_DEVICE_K206_T2:
        case VEK_DEVICE_K206_T3: case VEK_DEVICE_K206_T4: case VEK_DEVICE_K206_T5:
        case VEK_DEVICE_K206_T6: case VEK_DEVICE_K206_T7: case VEK_DEVICE_K206_T8:
        case VEK_DEVICE_K207_T1: case VEK_DEVICE_K207_T2: case VEK_DEVICE_K207_T3:
        case VEK_DEVICE_K207_T4: case VEK_DEVICE_K207_T5: case VEK_DEVICE_K207_T6:
        case VEK_DEVICE_K207_T7: case VEK_DEVICE_V120_F1: case VEK_DEVICE_V120_F2:
        case VEK_DEVICE_V120_F3: case VEK_DEVICE_V120_F4: case VEK_DEVICE_V128_F1:
        case VEK_DEVICE_V128_F2: case VEK_DEVICE_V129_V1: case VEK_DEVICE_V129_P1:
        case VEK_DEVICE_V129_K1: case VEK_DEVICE_V345_T1: case VEK_DEVICE_V345_T2:
        case VEK_DEVICE_V344_V1: case VEK_DEVICE_V129_V2: case VEK_DEVICE_V344_V2:
        case VEK_DEVICE_V129_P2: case VEK_DEVICE_V129_F1: case VEK_DEVICE_V344_T4:
        case VEK_DEVICE_V345X_P1: case VEK_DEVICE_V345X_T1: case VEK_DEVICE_V345A_T1:
        case VEK_DEVICE_V345A_P2: case VEK_DEVICE_V128_K1: case VEK_DEVICE_V128_K2:
        case VEK_DEVICE_V128_F3: case VEK_DEVICE_V128_P1: case VEK_DEVICE_V128_D1:
        case VEK_DEVICE_V128_F4: case VEK_DEVICE_V128_T1: case VEK_DEVICE_V128_T2:
        case VEK_DEVICE_V128_C1: case VEK_DEVICE_V128_C2: case VEK_DEVICE_V129_P3:
        case VEK_DEVICE_V129_P4: case VEK_DEVICE_V129_P5: case VEK_DEVICE_V129_P6:
        case VEK_DEVICE_V129_F2: case VEK_DEVICE_V129_Q1: case VEK_DEVICE_V129_T1:
        case VEK_DEVICE_V129_T2: case VEK_DEVICE_V129_K2: case VEK_DEVICE_V129_K3:
        case VEK_DEVICE_V129_K4: case VEK_DEVICE_V129_K5: case VEK_DEVICE_V129_K6:
        case VEK_DEVICE_V129_K7: case VEK_DEVICE_V129_C1: case VEK_DEVICE_V344_T1:
        case VEK_DEVICE_V344_T2: case VEK_DEVICE_V344_T3: case VEK_DEVICE_V345_T3:
        case VEK_DEVICE_V345X_K1: case VEK_DEVICE_V345X_K2: case VEK_DEVICE_V345X_K3:
        case VEK_DEVICE_V345X_T2: case VEK_DEVICE_V345A_K1: case VEK_DEVICE_V345A_K2:
        case VEK_DEVICE_V345A_P1: case VEK_DEVICE_V345A_G1: case VEK_DEVICE_V345A_G2:
        case VEK_DEVICE_V345A_F1: case VEK_DEVICE_V345A_F2: case VEK_DEVICE_V345A_T2:
        case VEK_DEVICE_V345A_T3: case VEK_DEVICE_V345A_U1: case VEK_DEVICE_V345A_U2:
        case VEK_DEVICE_V345_V1: case VEK_DEVICE_V345_V2: case VEK_DEVICE_V345X_V1:
        case VEK_DEVICE_V345X_V2: case VEK_DEVICE_V345A_V1: case VEK_DEVICE_V345A_V2:
        case VEK_DEVICE_V129_B1: case VEK_DEVICE_V344_B1: case VEK_DEVICE_V345_B1:
        case VEK_DEVICE_V345X_B1: case VEK_DEVICE_V345A_B1: case VEK_DEVICE_MOX10_T1:
        case VEK_DEVICE_MOX10_P1: case VEK_DEVICE_R862_B1: case VEK_DEVICE_154C:
        case VEK_DEVICE_R862_P1: case VEK_DEVICE_R862_P2: case VEK_DEVICE_R862_P3:
        case VEK_DEVICE_R862_Q1: case VEK_DEVICE_R862_Q2: case VEK_DEVICE_R862_Q3:
        case VEK_DEVICE_R862_Q4: case VEK_DEVICE_R862_Q5: case VEK_DEVICE_R862_Q6:
        case VEK_DEVICE_R862_T1: case VEK_DEVICE_R862_K1: case VEK_DEVICE_R862_K2:
        case VEK_DEVICE_R862_T2: case VEK_DEVICE_R864_P1: case VEK_DEVICE_R864_P2:
        case VEK_DEVICE_R863_P1: case VEK_DEVICE_R863_P2: case VEK_DEVICE_R863_P3:
        case VEK_DEVICE_R863_P4: case VEK_DEVICE_R863_P5: case VEK_DEVICE_R863_T1:
        case VEK_DEVICE_R863_T2: case VEK_DEVICE_R863_P6: case VEK_DEVICE_R863_B1:
        case VEK_DEVICE_F0A3: case VEK_DEVICE_R862_B2: case VEK_DEVICE_JOR64_H1:
        case VEK_DEVICE_JOR64_H2: case VEK_DEVICE_JOR64_H3: case VEK_DEVICE_JOR64_V1:
        case VEK_DEVICE_QLT100_P1: case VEK_DEVICE_B001: case VEK_DEVICE_MF_1: case VEK_DEVICE_MF_2:
        case VEK_DEVICE_MF_3: case VEK_DEVICE_MF_4: case VEK_DEVICE_IA_1: case VEK_DEVICE_C000:
        case VEK_DEVICE_C001: case VEK_DEVICE_C002: case VEK_DEVICE_C003: case VEK_DEVICE_C004:
        case VEK_DEVICE_C040: case VEK_DEVICE_C041: case VEK_DEVICE_C042: case VEK_DEVICE_C043:
        case VEK_DEVICE_C044: case VEK_DEVICE_C080: case VEK_DEVICE_C081: case VEK_DEVICE_C082:
        case VEK_DEVICE_C083: case VEK_DEVICE_C0C0: case VEK_DEVICE_C0DF:
            return true;
            // clang-format on
    }
    return false;
}
