// What the records of each collection, and of each branch of the real-time tree, are, by its name; where settings of all kinds lie in one, by the path of
// the document. From these types `npm run kinds` reads of which kind each member is (`kinds.json`), and the server refuses
// records of other kinds.
import type { AlertEntry, GardenAlert } from './alerts'
import type { AssessmentCase, Round, StoredAnalysis } from './assessments'
import type { AssignmentLine, TransferRecord } from './assignments'
import type { AttendanceMonth } from './attendance-months'
import type { AuditEntry } from './audit-log'
import type { BalanceDay } from './balance-days'
import type { BlendingDay, BlendingTank } from './blending'
import type { Camera } from './cameras'
import type {
  BoundaryModule,
  CarbonEnterprise,
  CarbonEvidence,
  CarbonLogEntry,
  CarbonPeriod,
  CarbonProduct,
  CarbonSite,
  DerivedFactor,
  EmissionFactor,
  EntryTemplate,
  EvidenceFile,
  InventoryLine,
  ProcessStage,
  QualityScore,
  ReviewRecord,
  SavedRun,
} from './carbon'
import type { AccessSwitch, ChannelConfig } from './channels'
import type { Checkin } from './checkins'
import type { CoagulumStorage } from './coagulum-storage'
import type { Buckets, DrcFactor, TscFactor } from './coefficients'
import type { Consents, DeletionRequest } from './consents'
import type { Container } from './containers'
import type { CorrectiveAction } from './corrective-actions'
import type { DeliveryNote, TappingSession as NoteSession } from './delivery-notes'
import type { Department, FactoryRecord, Position, Team } from './departments'
import type { DocumentRevision } from './document-revisions'
import type { Driver, Vehicle } from './drivers'
import type { EnvAlert } from './environment'
import type { EquipmentPlan, EquipmentSheet } from './equipment-sheets'
import type { EudrDocument } from './eudr-documents'
import type { ExternalStandard } from './external-standards'
import type { FaceEnrolment } from './faces'
import type { FactoryReceipt } from './factory-receipts'
import type { FactoryRightsDocument } from './factory-rights'
import type { FarmingPlan, FarmingTemplate } from './farming-calendar'
import type { DiaryRow, FertiliserReceipt, HistoryEntry, LotPlan, TeamApproval, YearConfig } from './fertiliser'
import type { StimulantApplication, TappingRegistration } from './field-diary'
import type { FertiliserMinutes, WorkMinutes } from './field-minutes'
import type { FinishedLot, LotCounter } from './finished-lots'
import type { FormTemplate } from './form-templates'
import type { CatalogAdditions, SourceSettings, WalletSettings } from './fuel'
import type { AlertRouting, CycleStart, HrAccess, ManagerMap, ViewGrant } from './garden'
import type { AddedZone, DeviceReport, GuardEvent, GuardPoint, GuardStatus, LiveGuard } from './guards'
import type { Handover } from './handovers'
import type { HarvestRecord } from './harvest'
import type { InternalDocument } from './internal-documents'
import type { AuditPlan, Nonconformity } from './iso-audits'
import type { IsoDocument, IsoFolder, IsoStep, IsoVersion, Notice, ReadAck } from './iso-documents'
import type { IsoRecord, IsoRecordStep, IsoRecordTemplate, IsoRecordVersion } from './iso-records'
import type { Inventory, ItAccess, ItDevice, ItSettings, ReportedState, SoftwareChange } from './it-assets'
import type { LabAction } from './lab-trash'
import type { LabAssignment } from './laboratory'
import type { AssurancePlan, AuditRound, Evaluation, MethodValidation, PtRound } from './laboratory-assurance'
import type { TestChange } from './laboratory-audit'
import type { CalibrationItem } from './laboratory-calibration'
import type { DeviceRecord, LabDevice } from './laboratory-devices'
import type { Assessment, LabProfile, LabSalary, PositionRequirements, Training } from './laboratory-people'
import type { QtyRule, SamplingSeason, Tracking } from './laboratory-plan'
import type {
  Chemical,
  Commitment,
  Complaint,
  ControlSample,
  ControlSheet,
  EnvArea,
  EnvSheet,
  ManagementReview,
  NonconformingWork,
  RiskRound,
  Supplier,
} from './laboratory-registers'
import type { LatexReceipt, LatexSample, SampleDelivery, SvrSample } from './laboratory-samples'
import type { TestSheet } from './laboratory-sheets'
import type { LandTitle } from './land-titles'
import type { ExportSlip, StorageLot, WorkbookDay, WorkbookSettings } from './latex-workbook'
import type { LegalDocument } from './legal-documents'
import type { LineRecord } from './line-records'
import type { LotCondition } from './lot-conditions'
import type { LotDocument } from './lot-documents'
import type { LotVisit } from './lot-visits'
import type { FormerPlaces, Lot } from './lots'
import type { MaterialReceipt } from './material-receipts'
import type { MaterialSource } from './material-sources'
import type { SettledMonth } from './materials-settlement'
import type { Broadcast, UserNotification } from './notices'
import type { Buyer, Instruction, Order } from './orders'
import type { OutsideGarden } from './outside-gardens'
import type { OvenDay } from './oven-days'
import type { Package } from './packages'
import type { BaleType, PackingType } from './packaging'
import type { Panel } from './panels'
import type { Patrol, StrangerAlert } from './patrols'
import type { FundPrices, UnitPrices } from './pay-prices'
import type { Statement as PaymentStatement } from './payment-statements'
import type { EmployeePosition, Personnel, PersonnelPrivate } from './personnel'
import type { HrUnit, PersonnelFile, PrivatePart } from './personnel-files'
import type { PlanningLink, PlanningProject } from './planning'
import type { ReturnedRubber, YearPlan } from './plans'
import type { FormerPlot, PlotOverride } from './plots'
import type { Contractor, ProcurementPackage, IndexEntry, LessonRecord, ProcurementSettings } from './procurement'
import type { ProductionBatch } from './production-batches'
import type { Product } from './products'
import type { ProfileChange } from './profile-changes'
import type { ApprovalSettings, QualityReport } from './quality-reports'
import type { LatexCertificate, ShippingOrder, SvrCertificate } from './quality-shipping'
import type { QualityTest } from './quality-tests'
import type { ReceptionPlace } from './reception-places'
import type { DepartmentAccess, PositionRole, RightsChange, RightsRequest, RoleDefinition, UserRoles } from './rights'
import type { RoadReport } from './road-reports'
import type { SavedMark } from './saved-marks'
import type { ScrapCompartment, ScrapEntry } from './scrap-storage'
import type { SharedRoute } from './shared-routes'
import type { CrewList, FactoryManagers, ShiftSchedule } from './shift-schedules'
import type { SignerIdentity, UserSignature } from './signing'
import type { StandardOverride } from './standard-overrides'
import type { Statement } from './statements'
import type { PurchaseAccount, StationAccount } from './stations'
import type { SupervisionEntry } from './supervision-entries'
import type { SupervisionMinutes } from './supervision-minutes'
import type { SupplierGarden } from './supplier-gardens'
import type { SupplyNotice, SupplyOrder, SupplyProduct, SupplySession } from './supplies'
import type { TappingPlan } from './tapping-plans'
import type { TeamMonth } from './team-months'
import type { TollPartner, TollPoint, TollReceipt, TollShipment, TollStock, TollTransshipment } from './toll'
import type { FormerTeams, FormerUnits, ReceptionPoint, Unit } from './units'
import type { WarehouseVoucher } from './warehouse-vouchers'
import type { Warehouse } from './warehouses'
import type { WeatherDeclaration } from './weather'
import type { Weighing } from './weighings'
import type { FormerCode, TappingSession, Worker } from './workers'
import type { StoredTracking } from './yield-tracking'

export interface Collections {
  admin_tccs_overrides: StandardOverride
  'appConfig/qualityApprovalConfig': ApprovalSettings
  appPermissions: DepartmentAccess
  apk_devices: DeviceReport
  assessment_cases: AssessmentCase
  'assessment_cases/{case}/rounds': Round
  baleTypes: BaleType
  'cansanluong_config/cycle_reset': CycleStart
  'cansanluong_config/doi_da_xoa': FormerUnits
  'cansanluong_config/doi_managers': ManagerMap
  'cansanluong_config/heso_tsc_drc': TscFactor
  'cansanluong_config/luong_dongia': UnitPrices
  'cansanluong_config/luong_dongia_nguon': FundPrices
  'cansanluong_config/thung': Buckets
  'cansanluong_config/to_managers': ManagerMap
  cansanluong_dangkycao: TappingRegistration
  cansanluong_deliveries: Handover
  cansanluong_doi: Unit
  cansanluong_doi_cu: FormerTeams
  cansanluong_heso_drc: DrcFactor
  cansanluong_kehoach: TappingPlan
  cansanluong_kichthich_lo: StimulantApplication
  cansanluong_lo: Lot
  cansanluong_lo_cu: FormerPlaces
  cansanluong_luanchuyen: TransferRecord
  cansanluong_ma_cu: FormerCode
  cansanluong_phancao: Panel
  cansanluong_phancong: AssignmentLine
  cansanluong_phiencao: TappingSession
  cansanluong_ranh_cu: FormerPlot
  cansanluong_thoitiet: WeatherDeclaration
  cansanluong_to: ReceptionPoint
  cansanluong_users: StationAccount
  cansanluong_vuon_ngoai: OutsideGarden
  cansanluong_weighings: Weighing
  cansanluong_workers: Worker
  categoryDepartments: Department
  categoryFactories: FactoryRecord
  categoryPersonnel: Personnel
  'categoryPersonnel/{uid}/private': PersonnelPrivate
  categoryPositions: Position
  categoryProducts: Product
  categoryTeams: Team
  categoryVehicles: Vehicle
  cfpDoanhNghiep: CarbonEnterprise
  cfpDuAn: CarbonPeriod
  'cfpDuAn/{period}/bang_chung': CarbonEvidence
  'cfpDuAn/{period}/bieu_mau': EntryTemplate
  'cfpDuAn/{period}/cham_chat_luong': QualityScore
  'cfpDuAn/{period}/cong_doan': ProcessStage
  'cfpDuAn/{period}/dia_diem': CarbonSite
  'cfpDuAn/{period}/dong_lci': InventoryLine
  'cfpDuAn/{period}/he_so_dan_xuat': DerivedFactor
  'cfpDuAn/{period}/lan_tinh': SavedRun
  'cfpDuAn/{period}/mo_dun': BoundaryModule
  'cfpDuAn/{period}/nhat_ky': CarbonLogEntry
  'cfpDuAn/{period}/ra_soat': ReviewRecord
  'cfpDuAn/{period}/san_pham': CarbonProduct
  'cfpDuAn/{period}/tep_dinh_kem': EvidenceFile
  cfpHeSo: EmissionFactor
  coagulumStorage: CoagulumStorage
  diemdanh_alerts: StrangerAlert
  diemdanh_checkins: Checkin
  diemdanh_employees: FaceEnrolment
  diemdanh_gps: GuardStatus
  diemdanh_patrols: Patrol
  document_analyses: StoredAnalysis
  document_revisions: DocumentRevision
  driverProfiles: Driver
  employeePositions: EmployeePosition
  envAlerts: EnvAlert
  equipCalibrationList: CalibrationItem
  equipCheckSheets: EquipmentSheet
  equipIntermediateSheets: EquipmentSheet
  equipMaintenanceSheets: EquipmentSheet
  eudrBales: Package
  eudrBlending: BlendingTank
  eudrBlendingDays: BlendingDay
  eudrBuyers: Buyer
  'eudrConfig/access': AccessSwitch
  'eudrConfig/channels': ChannelConfig
  eudrContainers: Container
  eudrDDS: Statement
  eudrDeliveryInstructions: Instruction
  eudrDocuments: EudrDocument
  eudrFinishedLots: FinishedLot
  eudrOrders: Order
  eudrPlotOverrides: PlotOverride
  eudrTollDeliveries: TollReceipt
  eudrTollPartners: TollPartner
  eudrTollPoints: TollPoint
  eudrTollShipments: TollShipment
  eudrTollStock: TollStock
  eudrTollTransship: TollTransshipment
  factoryReceipts: FactoryReceipt
  garden_alerts: GardenAlert
  'garden_alerts/{alert}/comments': AlertEntry
  giamsatBienBan: SupervisionMinutes
  giamsatMuEntries: SupervisionEntry
  gps_events: GuardEvent
  gps_locations: GuardPoint
  gps_work_zones: AddedZone
  harvestData: HarvestRecord
  hsms_bang_ke: PaymentStatement
  hsms_cau_hinh: ProcurementSettings | Pick<ProcurementPackage, 'pb' | 'nguoi_ky'>
  hsms_chi_muc: IndexEntry
  hsms_goi: ProcurementPackage
  hsms_kinh_nghiem: LessonRecord
  hsms_nha_thau: Contractor
  internal_documents: InternalDocument
  isoApprovalSteps: IsoStep
  isoAuditPlans: AuditPlan
  isoDocReadAcks: ReadAck
  isoDocumentVersions: IsoVersion
  isoDocuments: IsoDocument
  isoExternalStandards: ExternalStandard
  isoFolders: IsoFolder
  isoNCRs: CorrectiveAction | NonconformingWork | Nonconformity
  isoRecordAuditSteps: IsoRecordStep
  isoRecordTemplates: IsoRecordTemplate
  isoRecordVersions: IsoRecordVersion
  isoRecords: IsoRecord
  isoSignerIdentity: SignerIdentity
  itamConfig: ItAccess & ItSettings
  itamDevices: ItDevice
  itamInventory: Inventory
  'itamInventory/{device}/changes': SoftwareChange
  'itamInventory/{device}/history': ReportedState
  latexLyTamCauHinh: WorkbookSettings
  latexLyTamLo: StorageLot
  latexLyTamNgay: WorkbookDay
  latexLyTamXuat: ExportSlip
  legal_documents: LegalDocument
  materialReceipts: MaterialReceipt
  materialSourceSettings: MaterialSource
  miscCompartments: ScrapCompartment
  miscStorageLogs: ScrapEntry
  'nhienLieuDanhMuc/boSung': CatalogAdditions
  'nhienLieuDanhMuc/ips': SourceSettings
  'nhienLieuDanhMuc/vi': WalletSettings
  notifications: Notice
  ovenDailyOps: OvenDay
  palletTypes: PackingType
  pdpConsents: Consents
  pdpYeuCau: DeletionRequest
  permissionAuditLogs: RightsChange
  permissionRequests: RightsRequest
  positionRoles: PositionRole
  productionBatches: ProductionBatch
  productionLineRecords: LineRecord
  qlclAccuracyEvaluations: Evaluation
  qlclAssurancePlan: AssurancePlan
  qlclAuditRounds: AuditRound
  qlclChemicals: Chemical
  qlclCompetenceAssessments: Assessment
  qlclCompetenceRequirements: PositionRequirements
  qlclComplaints: Complaint
  qlclConfidentiality: Commitment
  qlclControlSheets: ControlSheet
  qlclEnvAreas: EnvArea
  qlclEnvSheets: EnvSheet
  qlclMethodValidation: MethodValidation
  qlclMgmtReview: ManagementReview
  qlclPTRounds: PtRound
  qlclPersonnelProfile: LabProfile
  'qlclPersonnelProfile/{uid}/private': LabSalary
  qlclQCSamples: ControlSample
  qlclRiskRounds: RiskRound
  qlclSuppliers: Supplier
  qlclTrainingRecords: Training
  qualityActionLog: LabAction
  qualityAuditLog: TestChange
  qualityCertRegisterLatex: LatexCertificate
  qualityCertRegisterSVR: SvrCertificate
  qualityEquipment: LabDevice
  qualityEquipmentPlans: EquipmentPlan
  qualityEquipmentRecords: DeviceRecord
  qualityFormTemplates: FormTemplate
  qualityLatexReceiveLog: LatexReceipt
  qualityLatexSamples: LatexSample
  qualityReceiveLog: SampleDelivery
  qualityReports: QualityReport
  qualityRoleAssignments: LabAssignment
  qualitySampleQtyRules: QtyRule
  qualitySamples: SvrSample
  qualitySamplingSeasons: SamplingSeason
  qualitySamplingTracking: Tracking
  qualityShippingOrders: ShippingOrder
  qualityTests: QualityTest
  qualityTestsLatex: TestSheet
  qualityTestsSVR: TestSheet
  quyetToanVatTu: SettledMonth
  roadReports: RoadReport
  roleDefinitions: RoleDefinition
  rubberDeliveries: DeliveryNote
  rubberGardens: SupplierGarden
  sanluong_audit_log: AuditEntry
  sanluong_bonphan_cfg: YearConfig
  sanluong_bonphan_kh: LotPlan
  sanluong_bonphan_ls: HistoryEntry
  sanluong_bonphan_nhap: FertiliserReceipt
  sanluong_bonphan_nk: DiaryRow
  sanluong_bonphan_tt: TeamApproval
  sanluong_cameras: Camera
  sanluong_chamcong_thang: AttendanceMonth
  'sanluong_config/alert_routing': AlertRouting
  'sanluong_config/hr_access': HrAccess
  'sanluong_config/quyen_giamsat': ViewGrant
  'sanluong_config/quyen_quyhoach': ViewGrant
  sanluong_diemtiepnhan: ReceptionPlace
  sanluong_giamsat: WorkMinutes | FertiliserMinutes | LotVisit
  sanluong_kehoach_sl: YearPlan
  sanluong_klnt: TeamMonth
  sanluong_lo_hientrang: LotCondition
  sanluong_lo_tailieu: LotDocument
  sanluong_nhansu: PersonnelFile
  'sanluong_nhansu/{file}/private': PrivatePart
  sanluong_nhansu_bophan: HrUnit
  sanluong_nhansu_phongban: HrUnit
  sanluong_nongvu_kh: FarmingPlan
  sanluong_nongvu_mau: FarmingTemplate
  sanluong_quitra: ReturnedRubber
  sanluong_quyhoach: PlanningProject
  sanluong_quyhoach_lo: PlanningLink
  sanluong_so_dat: LandTitle
  sanluong_theodoi_sl: StoredTracking
  'sanxuatRights/users': FactoryRightsDocument
  sanxuat_candoi_daily: BalanceDay
  'sanxuat_config/factory_managers': FactoryManagers
  'sanxuat_config/production_crews': CrewList
  sanxuat_lot_counters: LotCounter
  sanxuat_warehouses: Warehouse
  savedMarks: SavedMark
  sharedRoutes: SharedRoute
  security_gps: LiveGuard
  shiftSchedules: ShiftSchedule
  tappingSessions: NoteSession
  thongbao: Broadcast
  thumua_users: PurchaseAccount
  userProfileChanges: ProfileChange
  userRoles: UserRoles
  userSignatures: UserSignature
  user_notifications: UserNotification
  vpp_notification_queue: SupplyNotice
  vpp_orders: SupplyOrder
  vpp_products: SupplyProduct
  vpp_sessions: SupplySession
  warehouseItems: WarehouseVoucher
  wrapTypes: PackingType
}
