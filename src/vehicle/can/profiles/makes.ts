/*
 * Holds a table of car makes, with the VIN prefixes that point to each and the CAN messages and
 * signals that carry its speed and, where known, gear, steering, brake and yaw. The table is built
 * once, when the module loads, by small helpers that turn short texts into field objects. A VIN is
 * compared with the prefixes and yields the name of a make, not its entry, so the mappings have to
 * be looked up by that name. No frame is read here, and no name is checked against a DBC file, so
 * a misspelt signal goes unnoticed at this point.
 */
import type { Field, Make, SpeedUnit, WheelFields } from './mapping';

/** The makes whose speed can be read from known CAN messages. On ties the first profile of the table wins. */
export const MAKES: Make[] = [
  {
    make: 'alfa',
    wmi: ['ZAR', 'ZAS'],
    mappings: [
      {
        name: 'giorgio',
        dbcs: ['fca_giorgio'],
        dbcOnly: true,
        wheels: wheels('mps', 'ABS_1 WHEEL_SPEED_FL WHEEL_SPEED_FR WHEEL_SPEED_RL WHEEL_SPEED_RR'),
        gear: [{ ...at('ENGINE_1', 'REVERSE'), kind: 'reverseLight' }],
        note: 'Giulia, Stelvio',
      },
    ],
  },
  {
    make: 'bmw',
    wmi: ['WBA', 'WBS', 'WBX', 'WBY', '4US', '5UX', '5YM', 'X4X'],
    mappings: [
      {
        name: 'e9x',
        dbcs: ['bmw_e9x_e8x'],
        dbcOnly: true,
        wheels: wheels('kph', 'WheelSpeeds Wheel_FL Wheel_FR Wheel_RL Wheel_RR'),
        speed: [{ ...at('Speed', 'VehicleSpeed'), unit: 'kph' }],
        gear: [
          { ...at('TransmissionDataDisplay', 'ShiftLeverPosition'), kind: 'selector' },
          { ...at('Speed', 'MovingReverse'), kind: 'reverseLight' },
        ],
        note: '1 and 3 Series of 2004 to 2013; a gateway may keep the messages from the diagnostic port',
      },
    ],
  },
  {
    make: 'byd',
    wmi: ['LGX', 'LC0'],
    mappings: [
      {
        name: 'atto3',
        dbcs: ['byd_atto3'],
        speed: [{ ...at('WHEELSPEED_CLEAN', 'WHEELSPEED_CLEAN'), unit: 'kph' }],
        gear: [
          {
            ...at('DRIVE_STATE', 'GEAR'),
            kind: 'selector',
            values: { 1: 'P', 2: 'R', 3: 'N', 4: 'D' },
          },
        ],
        steer: [at('STEER_MODULE_2', 'STEER_ANGLE_2')],
        brake: [{ ...at('DRIVE_STATE', 'BRAKE_PRESSED'), on: 'nonzero' }],
      },
    ],
  },
  {
    make: 'chrysler',
    wmi: ['1C3', '1C4', '1C6', '2C3', '2C4', '3C4', '3C6', '3C7', '1J4', '1J8', 'ZAC'],
    mappings: [
      {
        name: 'stellantis',
        dbcs: [
          'chrysler_pacifica_2017_hybrid_generated',
          'chrysler_ram_dt_generated',
          'chrysler_ram_hd_generated',
        ],
        speed: [
          { ...at('ESP_8', 'Vehicle_Speed'), unit: 'kph' },
          { ...at('SPEED_1', 'SPEED_LEFT'), plus: 'SPEED_RIGHT', scale: 0.5, unit: 'mps' },
        ],
        gear: [
          { ...at('Transmission_Status', 'Gear_State'), kind: 'selector' },
          { ...at('GEAR', 'PRNDL'), kind: 'selector' },
        ],
        steer: [{ ...at('STEERING', 'STEERING_ANGLE'), plus: 'STEERING_ANGLE_HP' }],
        brake: [{ ...at('ESP_1', 'Brake_Pedal_State'), on: { eq: [1] } }],
      },
      {
        name: 'cusw',
        dbcs: ['chrysler_cusw'],
        wheels: wheels(
          'mps',
          'WHEEL_SPEEDS_FRONT WHEEL_SPEED_FL WHEEL_SPEED_FR',
          'WHEEL_SPEEDS_REAR WHEEL_SPEED_RL WHEEL_SPEED_RR',
        ),
        speed: [{ ...at('BRAKE_1', 'VEHICLE_SPEED'), unit: 'mps' }],
        gear: [{ ...at('GEAR', 'PRNDL'), kind: 'selector' }],
        steer: [at('STEERING', 'STEER_ANGLE')],
        brake: [{ ...at('BRAKE_3', 'DRIVER_BRAKE_SWITCH'), on: 'nonzero' }],
      },
    ],
  },
  {
    make: 'ford',
    wmi: '1FA 1FB 1FC 1FD 1FM 1FT 2FM 2FT 3FA 3FM 3FT 5LM 1LN 2LM 3LN WF0 NM0 MAJ'.split(' '),
    mappings: [
      {
        name: 'ford',
        dbcs: ['ford_lincoln_base_pt'],
        speed: [{ ...at('BrakeSysFeatures', 'Veh_V_ActlBrk'), unit: 'kph' }],
        gear: [
          { ...at('PowertrainData_10', 'TrnRng_D_Rq'), kind: 'selector' },
          { ...at('BCM_Lamp_Stat_FD1', 'RvrseLghtOn_B_Stat'), kind: 'reverseLight' },
        ],
        steer: [at('SteeringPinion_Data', 'StePinComp_An_Est')],
        brake: [{ ...at('EngBrakeData', 'BpedDrvAppl_D_Actl'), on: { eq: [2] } }],
        yaw: [{ ...at('Yaw_Data_FD1', 'VehYaw_W_Actl'), unit: 'rad/s' }],
        note: 'Classic CAN only: models with CAN FD share the file, but no adapter hears them',
      },
    ],
  },
  {
    make: 'gm',
    wmi: ['1G', '2G', '3G', 'KL', '6G'],
    mappings: [
      {
        name: 'global-a',
        dbcs: ['gm_global_a_powertrain_generated'],
        wheels: {
          // Only the rear wheels tell their direction.
          fl: { ...at('EBCMWheelSpdFront', 'FLWheelSpd'), dir: rearWheelDirection('RLWheelDir') },
          fr: { ...at('EBCMWheelSpdFront', 'FRWheelSpd'), dir: rearWheelDirection('RRWheelDir') },
          rl: { ...at('EBCMWheelSpdRear', 'RLWheelSpd'), dir: rearWheelDirection('RLWheelDir') },
          rr: { ...at('EBCMWheelSpdRear', 'RRWheelSpd'), dir: rearWheelDirection('RRWheelDir') },
          unit: 'kph',
        },
        gear: [{ ...at('ECMPRDNL2', 'PRNDL2'), kind: 'selector' }],
        steer: [at('PSCMSteeringAngle', 'SteeringWheelAngle')],
        brake: [
          { ...at('ECMEngineStatus', 'BrakePressed'), on: 'nonzero' },
          { ...at('ECMAcceleratorPos', 'BrakePedalPos'), on: { ge: 8 } },
        ],
      },
    ],
  },
  {
    make: 'honda',
    wmi: 'JHM JHL JH4 1HG 2HG 2HK 2HJ 5FN 5FP 5J6 5J8 19X 19U SHH SHS 7FA MRH LUC'.split(' '),
    mappings: [
      {
        name: 'honda',
        dbcs: [
          'acura_ilx_2016_can_generated',
          'acura_rdx_2018_can_generated',
          'acura_rdx_2020_can_generated',
          'honda_bosch_radarless_generated',
          'honda_civic_hatchback_ex_2017_can_generated',
          'honda_civic_touring_2016_can_generated',
          'honda_common_canfd_generated',
          'honda_crv_touring_2016_can_generated',
          'honda_e_advance_2020_can_generated',
          'honda_insight_ex_2019_can_generated',
          'honda_odyssey_exl_2018_generated',
          'honda_odyssey_twn_2018_generated',
        ],
        wheels: wheels('kph', 'WHEEL_SPEEDS WHEEL_SPEED_FL WHEEL_SPEED_FR WHEEL_SPEED_RL WHEEL_SPEED_RR'),
        speed: [{ ...at('ENGINE_DATA', 'XMISSION_SPEED'), unit: 'kph' }],
        gear: [
          { ...at('GEARBOX_AUTO', 'GEAR_SHIFTER'), kind: 'selector' },
          { ...at('GEARBOX_CVT', 'GEAR_SHIFTER'), kind: 'selector' },
          { ...at('SCM_FEEDBACK', 'REVERSE_LIGHT'), kind: 'reverseLight' },
          { ...at('SCM_BUTTONS', 'REVERSE_LIGHT'), kind: 'reverseLight' },
        ],
        steer: [at('STEERING_SENSORS', 'STEER_ANGLE')],
        brake: [
          { ...at('POWERTRAIN_DATA', 'BRAKE_PRESSED'), on: 'nonzero' },
          { ...at('BRAKE_MODULE', 'BRAKE_PRESSED'), on: 'nonzero' },
        ],
      },
    ],
  },
  {
    make: 'hyundai',
    wmi: 'KMH KMF KM8 5NP 5NM TMA NLH MAL KNA KNC KND KNE 5XX 5XY 3KP U5Y U6Y KMT'.split(' '),
    mappings: [
      {
        name: 'i30-2014',
        dbcs: ['hyundai_i30_2014'],
        dbcOnly: true,
        wheels: wheels('kph', 'WHL_SPD WHL_SPD_FL WHL_SPD_FR WHL_SPD_RL WHL_SPD_RR'),
        note: 'European i30 of 2012 to 2016; later models send the wheel speeds under another id',
      },
      {
        name: 'santafe-2007',
        dbcs: ['hyundai_santafe_2007'],
        dbcOnly: true,
        wheels: wheels(
          'kph',
          'ESP_WheelSpeed FrontLeftWheelSpeed FrontRightWheelSpeed RearLeftWheelSpeed RearRightWheelSpeed',
        ),
        gear: [
          {
            ...at('TCU_Data', 'CurrentGear'),
            kind: 'selector',
            values: { 7: 'R', 0: 'N', 1: 'D', 2: 'D', 3: 'D', 4: 'D' },
          },
        ],
        note: 'Santa Fe and its relatives of 2006 to 2012',
      },
      {
        name: 'can',
        dbcs: ['hyundai_can_generated'],
        wheels: wheels('kph', 'WHL_SPD11 WHL_SPD_FL WHL_SPD_FR WHL_SPD_RL WHL_SPD_RR'),
        gear: [
          { ...at('ELECT_GEAR', 'Elect_Gear_Shifter'), kind: 'selector' },
          { ...at('LVR12', 'CF_Lvr_Gear'), kind: 'selector' },
          { ...at('TCU12', 'CUR_GR'), kind: 'selector' },
          { ...at('CLU15', 'CF_Clu_Gear'), kind: 'selector' },
          { ...at('EMS20', 'HYDROGEN_GEAR_SHIFTER'), kind: 'selector' },
        ],
        steer: [at('SAS11', 'SAS_Angle')],
        brake: [{ ...at('TCS13', 'DriverOverride'), on: { eq: [2] } }],
      },
    ],
  },
  {
    make: 'mazda',
    wmi: ['JM1', 'JM3', 'JMZ', '3MZ', '3MV', '7MM', 'MM8'],
    mappings: [
      {
        name: 'mazda',
        dbcs: ['mazda_2017'],
        wheels: wheels('kph', 'WHEEL_SPEEDS FL FR RL RR'),
        speed: [{ ...at('ENGINE_DATA', 'SPEED'), unit: 'kph' }],
        gear: [{ ...at('GEAR', 'GEAR'), kind: 'selector' }],
        steer: [at('STEER', 'STEER_ANGLE')],
        brake: [{ ...at('PEDALS', 'BRAKE_ON'), on: { eq: [1] } }],
      },
      {
        name: 'rx8',
        dbcs: ['mazda_rx8'],
        dbcOnly: true,
        wheels: wheels('kph', 'wheel_speed WheelSpeedFL WheelSpeedFR WheelSpeedRL WheelSpeedRR'),
        speed: [{ ...at('speed', 'VehicleSpeed'), unit: 'kph' }],
        note: 'RX-8, and the 3, 6 and CX-7 of 2003 to 2012',
      },
    ],
  },
  {
    make: 'mercedes',
    wmi: ['WDB', 'WDC', 'WDD', 'WDF', 'W1K', 'W1N', 'W1V', '4JG', '55S'],
    mappings: [
      {
        name: 'w212',
        dbcs: ['mercedes_benz_e350_2010'],
        dbcOnly: true,
        wheels: wheels('mph', 'WHEEL_SPEEDS WHEEL_SPEED_FL WHEEL_SPEED_FR WHEEL_SPEED_RL WHEEL_SPEED_RR'),
        gear: [{ ...at('GEAR_LEVER', 'REVERSE'), kind: 'reverseLight' }],
        note: 'E-Class of 2010; a gateway may keep the messages from the diagnostic port',
      },
    ],
  },
  {
    make: 'mg',
    wmi: ['LSJ'],
    mappings: [
      {
        name: 'mg',
        dbcs: ['mg'],
        speed: [{ ...at('SCS_HSC2_FrP19', 'VehSpdAvgHSC2'), unit: 'kph' }],
        gear: [
          {
            ...at('GW_HSC2_ECM_FrP04', 'TrEstdGearHSC2'),
            kind: 'selector',
            values: {
              15: 'P',
              14: 'R',
              13: 'N',
              1: 'D',
              2: 'D',
              3: 'D',
              4: 'D',
              5: 'D',
              6: 'D',
              7: 'D',
              8: 'D',
            },
          },
        ],
        steer: [at('SAS_HSC2_FrP00', 'StrgWhlAngHSC2')],
        brake: [{ ...at('EHBS_HSC2_FrP00', 'BrkPdlAppdHSC2'), on: { eq: [1] } }],
      },
    ],
  },
  {
    make: 'nissan',
    wmi: ['JN1', 'JN3', 'JN6', 'JN8', '1N4', '1N6', '3N1', '3N6', '5N1', 'SJN', 'VSK', 'VNV'],
    mappings: [
      {
        name: 'nissan',
        dbcs: ['nissan_x_trail_2017_generated', 'nissan_leaf_2018_generated'],
        wheels: wheels(
          'kph',
          'WHEEL_SPEEDS_FRONT WHEEL_SPEED_FL WHEEL_SPEED_FR',
          'WHEEL_SPEEDS_REAR WHEEL_SPEED_RL WHEEL_SPEED_RR',
        ),
        gear: [{ ...at('GEARBOX', 'GEAR_SHIFTER'), kind: 'selector' }],
        steer: [at('STEER_TORQUE_SENSOR', 'STEER_ANGLE')],
        brake: [
          { ...at('DOORS_LIGHTS', 'USER_BRAKE_PRESSED'), on: 'nonzero' },
          { ...at('CRUISE_THROTTLE', 'USER_BRAKE_PRESSED'), on: 'nonzero' },
        ],
      },
      {
        name: 'xterra-2011',
        dbcs: ['nissan_xterra_2011'],
        dbcOnly: true,
        speed: [{ ...at('SPEED', 'SPEED'), unit: 'kph' }],
        note: 'Xterra, Frontier and Pathfinder on a frame, 2005 to 2015',
      },
    ],
  },
  {
    make: 'opel',
    wmi: ['W0L', 'W0V', 'VXK'],
    mappings: [
      {
        name: 'omega-b',
        dbcs: ['opel_omega_2001'],
        dbcOnly: true,
        wheels: wheels(
          'kph',
          'ABS_WheelSpeed FrontLeftWheelSpeed FrontRightWheelSpeed RearLeftWheelSpeed RearRightWheelSpeed',
        ),
        note: 'Omega B of 1999 to 2003; later models may send the same message',
      },
    ],
  },
  {
    make: 'psa',
    wmi: ['VF3', 'VF7', 'VR3', 'VR7'],
    mappings: [
      {
        name: 'aee2010',
        dbcs: ['psa_aee2010_r3'],
        wheels: wheels(
          'kph',
          'Dyn4_FRE P263_VehV_VPsvValWhlFrtL P264_VehV_VPsvValWhlFrtR' +
            ' P265_VehV_VPsvValWhlBckL P266_VehV_VPsvValWhlBckR',
        ),
        gear: [{ ...at('Dat_BSI', 'P103_Com_bRevGear'), kind: 'reverseLight' }],
        steer: [at('STEERING_ALT', 'ANGLE')],
        brake: [{ ...at('Dat_BSI', 'P013_MainBrake'), on: 'nonzero' }],
        yaw: [{ ...at('HS2_DYN_UCF_MDD_32D', 'VITESSE_LACET_BRUTE'), unit: 'deg/s' }],
      },
    ],
  },
  {
    make: 'rivian',
    wmi: ['7FC', '7PD'],
    mappings: [
      {
        name: 'rivian',
        dbcs: ['rivian_primary_actuator'],
        speed: [{ ...at('ESP_Status', 'ESP_Vehicle_Speed'), unit: 'kph' }],
        gear: [
          {
            ...at('VDM_PropStatus', 'VDM_Prndl_Status'),
            kind: 'selector',
            values: { 1: 'P', 2: 'R', 3: 'N', 4: 'D' },
          },
        ],
        steer: [at('EPAS_AdasStatus', 'EPAS_InternalSas')],
        brake: [{ ...at('iBESP2', 'iBESP2_BrakePedalApplied'), on: { eq: [1] } }],
      },
    ],
  },
  {
    make: 'subaru',
    wmi: ['JF1', 'JF2', '4S3', '4S4', '4S6'],
    mappings: [
      {
        name: 'subaru',
        dbcs: [
          'subaru_global_2017_generated',
          'subaru_global_2020_hybrid_generated',
          'subaru_forester_2017_generated',
          'subaru_outback_2015_generated',
          'subaru_outback_2019_generated',
        ],
        wheels: wheels('kph', 'Wheel_Speeds FL FR RL RR'),
        gear: [{ ...at('Transmission', 'Gear'), kind: 'selector' }],
        steer: [at('Steering_2', 'Steering_Angle'), at('Steering_Torque', 'Steering_Angle')],
        brake: [
          { ...at('Brake_Status', 'Brake'), on: { eq: [1] } },
          { ...at('Brake_Pedal', 'Brake_Pedal'), on: 'nonzero' },
        ],
      },
    ],
  },
  {
    make: 'tesla',
    wmi: ['5YJ', '7SA', 'LRW', 'XP7', '7G2'],
    mappings: [
      {
        name: 'model3',
        dbcs: ['tesla_model3_party'],
        speed: [{ ...at('DI_speed', 'DI_vehicleSpeed'), unit: 'kph' }],
        gear: [
          {
            ...at('DI_systemStatus', 'DI_gear'),
            kind: 'selector',
            values: { 1: 'P', 2: 'R', 3: 'N', 4: 'D' },
          },
        ],
        steer: [{ ...at('EPAS3S_sysStatus', 'EPAS3S_internalSAS'), scale: -1 }],
        brake: [{ ...at('ESP_status', 'ESP_driverBrakeApply'), on: { eq: [2] } }],
      },
      {
        name: 'model-s',
        dbcs: ['tesla_can'],
        dbcOnly: true,
        speed: [{ ...at('ESP_B', 'ESP_vehicleSpeed'), unit: 'kph' }],
        gear: [
          {
            ...at('DI_torque2', 'DI_gear'),
            kind: 'selector',
            values: { 1: 'P', 2: 'R', 3: 'N', 4: 'D' },
          },
        ],
        note: 'Model S and X up to their update of 2021',
      },
    ],
  },
  {
    make: 'toyota',
    wmi: ['JT', '2T', '4T', '5T', '6T', 'SB1', 'NMT', 'MR0', 'MR2', 'VNK', 'AHT', '8AJ', '9BR'],
    mappings: [
      {
        name: 'toyota',
        dbcs: [
          'toyota_nodsu_pt_generated',
          'toyota_new_mc_pt_generated',
          'toyota_tnga_k_pt_generated',
          'toyota_secoc_pt_generated',
        ],
        wheels: wheels('kph', 'WHEEL_SPEEDS WHEEL_SPEED_FL WHEEL_SPEED_FR WHEEL_SPEED_RL WHEEL_SPEED_RR'),
        gear: [
          { ...at('GEAR_PACKET_HYBRID', 'GEAR'), kind: 'selector' },
          { ...at('GEAR_PACKET', 'GEAR'), kind: 'selector' },
        ],
        steer: [{ ...at('STEER_ANGLE_SENSOR', 'STEER_ANGLE'), plus: 'STEER_FRACTION' }],
        brake: [{ ...at('BRAKE_MODULE', 'BRAKE_PRESSED'), on: 'nonzero' }],
      },
    ],
  },
  {
    make: 'volkswagen',
    wmi: 'WVW WVG WV1 WV2 WV3 1VW 3VW 9BW WAU WA1 TRU WUA VSS TMB XW8 LFV LSV'.split(' '),
    mappings: [
      {
        name: 'mqb',
        dbcs: ['vw_mqb'],
        wheels: wheels(
          'kph',
          'ESP_19 ESP_VL_Radgeschw_02 ESP_VR_Radgeschw_02 ESP_HL_Radgeschw_02 ESP_HR_Radgeschw_02',
        ),
        gear: [
          { ...at('Gateway_73', 'GE_Fahrstufe'), kind: 'selector' },
          { ...at('Motor_EV_01', 'MO_Waehlpos'), kind: 'selector' },
          { ...at('Gateway_72', 'BCM1_Rueckfahrlicht_Schalter'), kind: 'reverseLight' },
        ],
        steer: [{ ...at('LWI_01', 'LWI_Lenkradwinkel'), signSig: 'LWI_VZ_Lenkradwinkel' }],
        brake: [
          { ...at('Motor_14', 'MO_Fahrer_bremst'), on: 'nonzero' },
          { ...at('ESP_05', 'ESP_Fahrer_bremst'), on: 'nonzero' },
        ],
      },
      {
        name: 'pq',
        dbcs: ['vw_pq'],
        speed: [{ ...at('Bremse_1', 'BR1_Rad_kmh'), unit: 'kph' }],
        gear: [
          { ...at('Getriebe_1', 'GE1_Wahl_Pos'), kind: 'selector' },
          { ...at('Gate_Komf_1', 'GK1_Rueckfahr'), kind: 'reverseLight' },
        ],
        steer: [{ ...at('Lenkhilfe_3', 'LH3_BLW'), signSig: 'LH3_BLWSign' }],
        brake: [{ ...at('Motor_2', 'MO2_BLS'), on: 'nonzero' }],
      },
      {
        name: 'meb',
        dbcs: ['vw_meb_generated', 'vw_meb_2024_generated'],
        wheels: wheels('kph', 'ESC_51 VL_Radgeschw VR_Radgeschw HL_Radgeschw HR_Radgeschw'),
        gear: [
          { ...at('Getriebe_11', 'GE_Fahrstufe'), kind: 'selector' },
          { ...at('Gateway_73', 'GE_Fahrstufe'), kind: 'selector' },
        ],
        steer: [{ ...at('LWI_01', 'LWI_Lenkradwinkel'), signSig: 'LWI_VZ_Lenkradwinkel' }],
        brake: [{ ...at('Motor_14', 'MO_Fahrer_bremst'), on: 'nonzero' }],
        yaw: [{ ...at('ESC_50', 'Yaw_Rate'), signSig: 'Yaw_Rate_Sign', scale: -1, unit: 'deg/s' }],
      },
      {
        name: 'mlb',
        dbcs: ['vw_mlb'],
        wheels: wheels('kph', 'ESP_03 ESP_VL_Radgeschw ESP_VR_Radgeschw ESP_HL_Radgeschw ESP_HR_Radgeschw'),
        gear: [{ ...at('Getriebe_03', 'GE_Waehlhebel'), kind: 'selector' }],
        steer: [{ ...at('LWI_01', 'LWI_Lenkradwinkel'), signSig: 'LWI_VZ_Lenkradwinkel' }],
        brake: [
          { ...at('Motor_03', 'MO_Fahrer_bremst'), on: 'nonzero' },
          { ...at('ESP_05', 'ESP_Fahrer_bremst'), on: 'nonzero' },
        ],
      },
    ],
  },
  {
    make: 'volvo',
    wmi: ['YV1', 'YV4', 'LYV', 'LVY', '7JR'],
    mappings: [
      {
        name: 'v60-2015',
        dbcs: ['volvo_v60_2015_pt'],
        dbcOnly: true,
        wheels: wheels('kph', 'wheelspeed0 WhlSpdLF WhlSpdRF', 'wheelspeed1 WhlSpdLR WhlSpdRR'),
        speed: [{ ...at('VehicleSpeed1', 'VehicleSpeed'), unit: 'kph' }],
        note: 'S60, V60, XC60, V70 and S80 of 2008 to 2018',
      },
      {
        name: 'v40-2017',
        dbcs: ['volvo_v40_2017_pt'],
        dbcOnly: true,
        speed: [{ ...at('VehicleSpeed0', 'VehicleSpeed'), unit: 'kph' }],
        gear: [{ ...at('TCM0', 'GearShifter'), kind: 'selector' }],
        note: 'V40 of 2012 to 2019',
      },
    ],
  },
];

/** The make of a VIN: of the one with the longest prefix that fits. */
export function makeForVin(vin: string | null): string | null {
  // The prefixes in the table are in capitals and startsWith minds the case, so a VIN typed as
  // "jm1..." has to be raised first to be found as mazda. A missing VIN becomes an empty text,
  // which starts with none of the prefixes, and so ends as null without a branch of its own.
  // Nothing is trimmed: a VIN with a space in front matches no make.
  const text = vin?.toUpperCase() ?? '';
  // The make and the length of its prefix are kept in one object and replaced together, so the
  // length is that of the prefix that won. Starting from 0 lets a first match of any real prefix
  // win. The cast is needed because null alone would give the property a type that takes no name
  // later.
  let best = { make: null as string | null, length: 0 };
  // The search goes through the whole table and does not stop at the first match, since a make
  // further down could have a longer prefix that fits better. The place of a make in the table
  // therefore decides only between prefixes of equal length.
  for (const { make, wmi } of MAKES) {
    // Some lists are written as arrays and the long ones as one text split at single spaces; both
    // arrive here as arrays. A doubled space in such a text would add an empty prefix. Every VIN
    // starts with that, but its length of 0 does not exceed the starting length, so it could not
    // win.
    for (const prefix of wmi) {
      // Lengths differ within the table: toyota has "JT" where mazda has "JM1". If another make
      // were given a three-character prefix beginning with "JT", its cars would go to that make
      // and the other "JT" cars would stay with toyota, in whichever order the two stand. The
      // comparison is strict, so of two equal prefixes the earlier one is kept; with >= the later
      // one would take over.
      if (text.startsWith(prefix) && prefix.length > best.length) best = { make, length: prefix.length };
    }
  }
  // Still null when no prefix fitted, which callers must expect for a car of a make outside the
  // table as well as for a missing VIN. A name tells only the make: which of its mappings suits
  // the car is not decided here, and volkswagen alone has four.
  return best.make;
}

/**
 * MAKES calls this and the other two helpers while the module is loading, above the place where
 * they are written. That works because function declarations are hoisted with their bodies. Turned
 * into const arrow functions down here, they would not be initialised yet, and importing the
 * module would throw a ReferenceError. Both parameters are plain texts, so the type checker cannot
 * tell when message and signal are swapped.
 */
function at(msg: string, sig: string): Field {
  // Each call gives a new object, which the table mostly spreads and extends: { ...at('Speed',
  // 'VehicleSpeed'), unit: 'kph' } becomes msg, sig and unit side by side. Entries thus share no
  // field object, and a change to one leaves the others alone. Steering entries often use the
  // result as it is, with no unit or scale added.
  return { msg, sig };
}

/** Each text names a message and then its signals; together they are the four wheels in order. */
function wheels(unit: SpeedUnit, ...messages: string[]): WheelFields {
  // The signals of all the texts are joined into one list and handed out by position: front left,
  // front right, rear left, rear right. Their names play no part, so two signals in the wrong
  // order would swap two wheels without an error. It makes no difference whether one text brings
  // four signals, as for mazda, or two texts bring two each, as for nissan. With fewer than four
  // the last wheels would be undefined, and a fifth would be ignored; neither throws here.
  const [fl, fr, rl, rr] = messages.flatMap(text => {
    // The first word is the message and the rest are its signals, parted by exactly one space. The
    // text for psa is glued together from two pieces, and the second begins with a space for this
    // reason. Without it the second and third signal would run together into one name, three
    // signals would be left, and the rear right wheel would be undefined.
    const [msg, ...signals] = text.split(' ');
    // Every signal carries the message of its own text, which lets the wheels of one car come from
    // different messages. For nissan the front pair gets WHEEL_SPEEDS_FRONT and the rear pair
    // WHEEL_SPEEDS_REAR. A text that holds a message and no signal adds nothing to the list.
    return signals.map(sig => at(msg, sig));
  });
  // One unit holds for all four wheels, so a car whose wheels were told in different units could
  // not be described this way. For 'WHEEL_SPEEDS FL FR RL RR' the result has fl as { msg:
  // 'WHEEL_SPEEDS', sig: 'FL' }, and the other three likewise. No direction is set; gm needs one
  // for each wheel and therefore writes its object out by hand.
  return { fl, fr, rl, rr, unit };
}

/**
 * Serves the gm entry, where each front wheel borrows the direction of the rear wheel on its own
 * side: front left and rear left both use RLWheelDir. The signal is the one thing that varies, so
 * it is the only parameter. The result type is inferred, and its shape is checked where the table
 * uses it as dir.
 */
function rearWheelDirection(sig: string) {
  // The message is always the rear one, also when the direction is meant for a front wheel. Such a
  // wheel then depends on two messages, its speed coming in EBCMWheelSpdFront and its direction in
  // EBCMWheelSpdRear. A change of reverse here applies to all four wheels at once.
  return { msg: 'EBCMWheelSpdRear', sig, reverse: 2 };
}
