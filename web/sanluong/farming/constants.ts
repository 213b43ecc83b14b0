// What the farming calendar presumes, for the technical department to confirm: its proposal of works, and the words and
// colours for groups, triggers and states.
import type { FarmingTemplate } from '#records/farming-calendar'
import { WORK_KINDS } from '#sanluong/minutes/core/work-kinds'
import type { LotState, TaskStatus } from './core/tasks'

/** Marks templates that nobody has edited yet. */
export const PROPOSED_MARK = 'Đề xuất ban đầu'
/**
 * Becomes `canCu` of each proposal. It starts with PROPOSED_MARK, so the mark and the text shown
 * cannot drift apart.
 */
const basis = `${PROPOSED_MARK} (khung tháng Đông Nam Bộ)`

/**
 * The three fields left out are filled in by PROPOSALS. `ma` is required here because it becomes
 * both the id and the document name.
 */
type Proposal = Omit<FarmingTemplate, 'id' | 'thuTu' | 'canCu'> & { ma: string }
/**
 * Order counts, since `thuTu` follows from the position. No window crosses the new year, so winter
 * work has one for month 1 and one for month 12. Each window gives `lap` tasks: cs_tia has one
 * window and `lap` 3, hence three tasks from May to November, while kk_gaydo gets three from its
 * three windows. The digits in cs_bon1 and cs_bon2 matter, because applicationOf and doneByDiary
 * read the application from the code. `bbBenh` has to match the disease in the minutes, apart from
 * accents. Entries with `capDo` 'moc' never become tasks.
 */
const proposals: readonly Proposal[] = [
  {
    ma: 'bv_phantrang',
    ten: 'Phun phòng trị bệnh phấn trắng',
    nhom: 'Bảo vệ thực vật',
    apDung: 'KD',
    dot: [{ tu: 1, den: 3 }],
    lap: 2,
    dvt: 'ha',
    klTheo: 'dt',
    kichHoat: 'thoitiet',
    suKien: 'Vườn ra lá non, sáng ẩm',
    loaiBB: 'benh',
    bbBenh: 'Phấn trắng',
    tieuChi: 'Phun ướt đều tán lá, đúng liều lượng',
  },
  {
    ma: 'bv_heoden',
    ten: 'Phòng trị bệnh héo đen đầu lá',
    nhom: 'Bảo vệ thực vật',
    apDung: 'KTCB',
    dot: [{ tu: 6, den: 9 }],
    dvt: 'ha',
    klTheo: 'dt',
    kichHoat: 'thoitiet',
    suKien: 'Mưa dầm khi cây ra lá',
    loaiBB: 'benh',
    bbBenh: 'Héo đen đầu lá',
  },
  {
    ma: 'bv_namhong',
    ten: 'Bôi thuốc phòng trị nấm hồng',
    nhom: 'Bảo vệ thực vật',
    apDung: 'KTCB',
    tuoiTu: 3,
    tuoiDen: 8,
    dot: [{ tu: 7, den: 10 }],
    dvt: 'ha',
    klTheo: 'dt',
    loaiBB: 'benh',
    bbBenh: 'Nấm hồng',
  },
  {
    ma: 'cs_bon1',
    ten: 'Bón phân lần 1',
    nhom: 'Bón phân',
    apDung: 'TAT_CA',
    dot: [{ tu: 5, den: 6 }],
    dvt: 'ha',
    klTheo: 'dt',
    kichHoat: 'thoitiet',
    suKien: 'Đất đủ ẩm đầu mùa mưa',
    loaiBB: 'bonphan',
  },
  {
    ma: 'cs_bon2',
    ten: 'Bón phân lần 2',
    nhom: 'Bón phân',
    apDung: 'TAT_CA',
    dot: [{ tu: 9, den: 10 }],
    dvt: 'ha',
    klTheo: 'dt',
    loaiBB: 'bonphan',
  },
  {
    ma: 'cs_co_kd',
    ten: 'Phát dọn cỏ giữa hàng vườn kinh doanh',
    nhom: 'Làm cỏ',
    apDung: 'KD',
    dot: [
      { tu: 5, den: 6 },
      { tu: 10, den: 11 },
    ],
    dvt: 'ha',
    klTheo: 'dt',
    loaiBB: 'co',
  },
  {
    ma: 'cs_co_ktcb',
    ten: 'Làm cỏ hàng vườn kiến thiết cơ bản',
    nhom: 'Làm cỏ',
    apDung: 'KTCB',
    dot: [
      { tu: 4, den: 5 },
      { tu: 7, den: 8 },
      { tu: 10, den: 11 },
    ],
    dvt: 'ha',
    klTheo: 'dt',
    loaiBB: 'co',
  },
  {
    ma: 'cs_tia',
    ten: 'Tỉa chồi, tạo tán',
    nhom: 'Chăm sóc',
    apDung: 'KTCB',
    tuoiTu: 1,
    tuoiDen: 3,
    dot: [{ tu: 5, den: 11 }],
    lap: 3,
    dvt: 'ha',
    klTheo: 'dt',
    loaiBB: 'tia',
  },
  {
    ma: 'kt_mcm_gan',
    ten: 'Gắn máng chắn mưa, mái che chén',
    nhom: 'Trang bị vườn cây',
    apDung: 'KD',
    dot: [{ tu: 4, den: 5 }],
    dvt: 'cái',
    loaiBB: 'ganmcm',
    tieuChi: 'Máng kín, không đọng nước trên mặt cạo',
  },
  {
    ma: 'kt_mcm_kt',
    ten: 'Kiểm tra chất lượng máng chắn mưa',
    nhom: 'Trang bị vườn cây',
    apDung: 'KD',
    dot: [
      { tu: 6, den: 6 },
      { tu: 8, den: 8 },
      { tu: 10, den: 10 },
    ],
    dvt: 'cây',
    loaiBB: 'mcm',
    tieuChi: 'Đạt từ 95% số cây kiểm tra',
  },
  {
    ma: 'kt_vesinh',
    ten: 'Vệ sinh, thiết kế lại mặt cạo',
    nhom: 'Trang bị vườn cây',
    apDung: 'KD',
    dot: [{ tu: 3, den: 3 }],
    dvt: 'ha',
    klTheo: 'dt',
    kichHoat: 'sukien',
    suKien: 'Trước ngày mở cạo',
  },
  {
    ma: 'kk_mo',
    ten: 'Kiểm kê cây đủ tiêu chuẩn mở cạo',
    nhom: 'Kiểm kê',
    apDung: 'KTCB',
    tuoiTu: 6,
    tuoiDen: 9,
    dot: [
      { tu: 3, den: 3 },
      { tu: 10, den: 10 },
    ],
    dvt: 'cây',
    loaiBB: 'kkmo',
    tieuChi: 'Vanh thân từ 45 cm ở độ cao 1 m',
  },
  {
    ma: 'kk_gaydo',
    ten: 'Kiểm kê cây gãy đổ',
    nhom: 'Kiểm kê',
    apDung: 'TAT_CA',
    dot: [
      { tu: 7, den: 7 },
      { tu: 9, den: 9 },
      { tu: 12, den: 12 },
    ],
    dvt: 'cây',
    kichHoat: 'thoitiet',
    suKien: 'Sau giông bão',
    loaiBB: 'gaydo',
  },
  {
    ma: 'pc_bang',
    ten: 'Làm đường băng cản lửa',
    nhom: 'Phòng chống cháy',
    apDung: 'TAT_CA',
    dot: [
      { tu: 1, den: 1 },
      { tu: 12, den: 12 },
    ],
    dvt: 'm',
    loaiBB: 'chay',
  },
  {
    ma: 'moc_rungla',
    ten: 'Cây rụng lá qua đông, nghỉ cạo',
    nhom: 'Sinh trưởng',
    apDung: 'KD',
    capDo: 'moc',
    dot: [{ tu: 1, den: 2 }],
  },
  {
    ma: 'moc_mocao',
    ten: 'Mở cạo đầu vụ',
    nhom: 'Sinh trưởng',
    apDung: 'KD',
    capDo: 'moc',
    dot: [{ tu: 4, den: 4 }],
    suKien: 'Tầng lá ổn định',
  },
  {
    ma: 'moc_mua',
    ten: 'Mùa mưa',
    nhom: 'Sinh trưởng',
    apDung: 'TAT_CA',
    capDo: 'moc',
    dot: [{ tu: 5, den: 11 }],
  },
]
/**
 * The defaults stand before `...one`, so an entry's own values win: cs_tia keeps `lap` 3,
 * bv_heoden gets 1. The id, the order and the basis stand after it and are always derived. The
 * first entry gets `thuTu` 10 and the last of the seventeen 170; the steps of ten leave room to
 * put a template between two others.
 */
export const PROPOSALS: readonly (FarmingTemplate & { ma: string })[] = proposals.map((one, at) => ({
  capDo: 'lo',
  lap: 1,
  kichHoat: 'thang',
  hangThang: false,
  ...one,
  id: one.ma,
  thuTu: (at + 1) * 10,
  canCu: basis,
}))

/** Colour of a group's bars; others are grey. */
export const GROUP_COLOURS: Record<string, string> = {
  'Bảo vệ thực vật': 'var(--k-c4)',
  'Bón phân': 'var(--k-c1)',
  'Làm cỏ': 'var(--k-c5)',
  'Chăm sóc': 'var(--k-c2)',
  'Trang bị vườn cây': 'var(--k-c6)',
  'Kiểm kê': 'var(--k-c3)',
  'Phòng chống cháy': 'var(--k-bad)',
}
/**
 * For groups without an entry above. These do occur, because templateIn stores the group as typed
 * and the keys of GROUP_COLOURS are only suggestions in the form.
 */
export const NO_GROUP_COLOUR = '#64748b'

/**
 * The keys are what templates store in `kichHoat`, so renaming one would leave stored templates
 * without a label. The form joins sign and words into one choice, in the order given here; 'thang'
 * is the default there and in PROPOSALS.
 */
export const TASK_TRIGGERS: Record<string, { i: string; n: string }> = {
  thang: { i: '📅', n: 'theo tháng' },
  thoitiet: { i: '🌦️', n: 'theo thời tiết' },
  sukien: { i: '⚡', n: 'theo sự kiện' },
}
/**
 * 'KD' and 'KTCB' must stay equal to what gardenKind returns, because whyNoTasks compares them
 * directly. It tests for these two only, so 'TAT_CA' shuts out neither kind of garden.
 */
export const GARDEN_KINDS = { KD: 'Kinh doanh', KTCB: 'Kiến thiết cơ bản', TAT_CA: 'KD + KTCB' } as const

/** What accepts a work. */
export const MINUTES_NAMES: Record<string, string> = {
  bonphan: 'Giám sát bón phân',
  ...Object.fromEntries(WORK_KINDS.map(({ key, name }) => [key, name])),
}

/**
 * The type demands an entry for every status that statusOf can return. A reported task is 'xong'
 * while its template still wants minutes, and 'hoanthanh' where it wants none. 'truoclap' is for a
 * window that had already closed when the task entered the plan: planned on 15 June, a task for
 * May gets this instead of 'quahan'. Like 'hoan', it does not count in lotState.
 */
export const TASK_STATUSES: Record<TaskStatus, { n: string; look: string }> = {
  quahan: { n: 'Quá hạn', look: 'k-st bad' },
  denhan: { n: 'Đến hạn', look: 'k-st warn' },
  xong: { n: 'Đội báo xong', look: 'k-st info' },
  nt: { n: 'Đã nghiệm thu', look: 'k-st ok' },
  hoanthanh: { n: 'Hoàn thành', look: 'k-st ok' },
  hoan: { n: 'Hoãn', look: 'k-st' },
  truoclap: { n: 'Trước khi lập', look: 'k-st' },
  chuaden: { n: 'Chưa đến hạn', look: 'k-st' },
}

/** The map's legend follows this order. */
export const LOT_STATES: Record<LotState, { label: string; color: string }> = {
  quahan: { label: 'Có việc quá hạn', color: '#b91c1c' },
  denhan: { label: 'Có việc đến hạn', color: '#f97316' },
  chont: { label: 'Chờ nghiệm thu', color: '#2563eb' },
  tot: { label: 'Đúng lịch', color: '#15803d' },
  chuaden: { label: 'Chưa đến việc', color: '#a3e635' },
  khong: { label: 'Không có việc', color: '#cbd5e1' },
}
