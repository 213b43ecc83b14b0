// The steps of a package and what is to be done in each: which tasks are done, and where the others are done.
import type { Contractor, GoodsLine, ProcurementPackage } from '#records/procurement'
import { STEP_NAMES } from '#hosomuasam/constants'
import { boVanBan, buocCuaVanBan, type PackageDocument, vanBanCuaGoi } from './document-sets'
import { asNumber } from './numbers'
import { type ProcedureCheck, quyTrinhGoi } from './procedure'
import { dsSuDung } from './signers'

/** Of a purchase under 50 million. */
const TEN_BUOC_DUOI_50 = ['Đề nghị & lãnh đạo duyệt', 'Báo giá & hoá đơn', 'Thanh toán']

/**
 * Shares its three names with cacBuocDuoi50, so the names listed here and the steps built there
 * keep the same count. Any other hinh_thuc gets STEP_NAMES, which cacBuoc reads by index.
 */
export const stepNames = ({ hinh_thuc }: Pick<ProcurementPackage, 'hinh_thuc'>) =>
  hinh_thuc === 'duoi_50' ? TEN_BUOC_DUOI_50 : STEP_NAMES

/** Where something is filled in: a field by its path in the package (`path`), or an element by its id (`buttonId`). */
export interface Target {
  tab: string
  path?: string
  buttonId?: string
}
/** `isRequired`: the step is not done without it. */
export interface Task extends Target {
  name: string
  /**
   * Worked out afresh from the package at each call of cacBuoc; nothing is stored here.
   */
  isDone: boolean
  isRequired: boolean
}
/**
 * Built through step(), which derives both flags from the tasks. buocHienTai takes the first step
 * whose isDone is false, so the order in the list matters.
 */
export interface Step {
  /** From 1. */
  number: number
  name: string
  tasks: Task[]
  documents: PackageDocument[]
  isDone: boolean
  /**
   * One done task is enough, an optional one too, so a step can be begun and done at once or begun
   * while required tasks are open.
   */
  isBegun?: boolean
}

/** One past the last when all are done. */
export const buocHienTai = (steps: Step[]) => steps.find(({ isDone }) => !isDone)?.number ?? steps.length + 1

/**
 * Null, undefined and blanks count as empty, but 0 and false count as filled, because they are
 * tested as the text "0" or "false". Prices and quantities are therefore tested with asNumber(...)
 * > 0 instead.
 */
const filled = (value: unknown) => value != null && String(value).trim() !== ''

/**
 * Required unless the last argument says otherwise. The target is spread in, so a task carries
 * either a path or a buttonId, whichever the caller gave.
 */
const task = (name: string, isDone: boolean, tab: string, at: Omit<Target, 'tab'>, isRequired = true): Task => ({
  name,
  isDone,
  isRequired,
  tab,
  ...at,
})
/**
 * Gives a name to the bare false that task takes as its last argument.
 */
const optional = false

/**
 * Open optional tasks do not hold a step back: with every required task done and only the reason
 * missing, it is done. With no tasks at all it is done too, since every() is true of an empty
 * list.
 */
const step = (number: number, name: string, tasks: Task[], documents: PackageDocument[], begun = false): Step => ({
  number,
  name,
  tasks,
  documents,
  isDone: tasks.every(({ isRequired, isDone }) => isDone || !isRequired),
  isBegun: begun || tasks.some(({ isDone }) => isDone),
})

/** A document is done here once it has its day and, where it bears one, its number. */
function viecNgay(pack: ProcurementPackage, paper: PackageDocument): Task[] {
  const { dayCode, numberCode: number, name, onlyWith } = paper
  // Without a day code there is nothing to date, so the paper is listed in its step but asks for
  // no task.
  if (!dayCode) return []
  const dated = filled(pack.ngay[dayCode])
  // A paper that bears no number passes here, so its date alone decides.
  const numbered = !number || filled(pack.so[number])
  // Leads to what is still missing, the date first. With both empty the path is the date; only
  // when the date stands and the number does not is it the number.
  const path = dated && !numbered ? `so.${number}` : `ngay.${dayCode}`
  // Papers with onlyWith 'tu' get an optional task: it is shown, but the step can be done without
  // it.
  return [task(`${name}: ghi ngày${number ? ', số' : ''}`, dated && numbered, 'vb', { path }, onlyWith !== 'tu')]
}

/**
 * What cacBuoc has already worked out for the package, handed over so that cacBuocDuoi50 judges by
 * the same values.
 */
interface Context {
  items: GoodsLine[]
  ncc: Contractor
  chung_tu: Record<string, boolean>
  quyTrinh: ProcedureCheck
  /** The date tasks of a step. */
  viecNgay: (step: number) => Task[]
  filled: (value: unknown) => boolean
}

/**
 * Unlike the array method, false for an empty list. Otherwise a package without goods would show
 * its prices and VAT rates as done.
 */
const every = (items: GoodsLine[], test: (line: GoodsLine) => boolean) => items.length > 0 && items.every(test)
const isNamed = ({ ten, dvt, sl }: GoodsLine) => filled(ten) && filled(dvt) && asNumber(sl) > 0
/**
 * The columns asked for are '0', '1' and '2' for the quotations and 'hd' for the invoice. A
 * package without tep_bg has no files, so the answer is false.
 */
const hasFile = ({ tep_bg = [] }: Pick<ProcurementPackage, 'tep_bg'>, column: string) =>
  tep_bg.some(({ cot }) => cot.includes(column))

/**
 * The opening tasks of both kinds of procedure. The last one is optional and looks at dn_lydo but
 * leads to mo_ta, where the explanation is typed from which the reason is drafted.
 */
const beginning = ({ ten_goi, dia_diem, dn_lydo, items }: ProcurementPackage) => [
  task('Đặt tên gói', filled(ten_goi), 'chung', { path: 'ten_goi' }),
  task('Địa điểm lắp đặt / giao hàng', filled(dia_diem), 'chung', { path: 'dia_diem' }),
  task('Danh mục hàng: tên, ĐVT, số lượng', every(items, isNamed), 'hang', { buttonId: 'btnThemDong' }),
  task(
    'Lý do đề nghị (gõ diễn giải rồi bấm ✨ AI soạn — để trống thì dùng câu mặc định)',
    filled(dn_lydo),
    'chung',
    { path: 'mo_ta' },
    optional,
  ),
]

/**
 * All documents of the package are listed in step 1, so the other two steps get empty lists. Step
 * 1 also counts as begun as soon as ngay.dn is filled.
 */
function cacBuocDuoi50(
  pack: ProcurementPackage,
  { items, ncc, chung_tu, quyTrinh, viecNgay: dates, filled: has }: Context,
) {
  const [first, second, third] = TEN_BUOC_DUOI_50 as [string, string, string]
  const read = { buttonId: 'btnDocBaoGia' }
  return [
    step(
      1,
      first,
      [
        ...beginning(pack),
        ...dates(1),
        task('Giấy đề nghị đã được lãnh đạo Công ty duyệt (ký)', !!chung_tu.dn_duyet, 'tt', {
          path: 'chung_tu.dn_duyet',
        }),
      ],
      vanBanCuaGoi(pack),
      has(pack.ngay.dn),
    ),
    step(
      2,
      second,
      [
        task(
          'Báo giá của nhà cung cấp (🤖 Đọc báo giá → cột Báo giá 1)',
          every(items, ({ g }) => asNumber(g?.[0]) > 0),
          'hang',
          read,
        ),
        task('Tên đơn vị báo giá', has(pack.bao_gia?.[0]?.ten), 'hang', { path: 'bao_gia.0.ten' }),
        task('Thuế suất VAT từng dòng', every(items, ({ vat }) => has(vat)), 'hang', read), // prettier-ignore
        task('Lưu file báo giá vào gói', hasFile(pack, '0'), 'hang', read),
        task('Hình thức đúng (dưới 50 triệu)', quyTrinh.level === 'ok' || quyTrinh.level === 'luuy', 'chung', {
          path: 'hinh_thuc',
        }),
        task('Hoá đơn VAT hợp lệ của nhà cung cấp', !!chung_tu.hoa_don, 'tt', { path: 'chung_tu.hoa_don' }),
        task('Số / ngày hoá đơn', has(pack.hoa_don?.so), 'tt', { path: 'hoa_don.so' }),
        task('Lưu file hoá đơn vào gói', hasFile(pack, 'hd'), 'tt', { buttonId: 'btnTepHoaDon' }),
      ],
      [],
    ),
    step(
      3,
      third,
      [
        task('Đơn vị nhận tiền: tên, số tài khoản, ngân hàng', has(ncc.ten) && has(ncc.tk) && has(ncc.nh), 'hd', {
          path: 'ncc.ten',
        }),
        paid(pack),
      ],
      [],
    ),
  ]
}

/**
 * The closing task of both kinds of procedure. A missing thanh_toan counts as unpaid.
 */
const paid = ({ thanh_toan }: ProcurementPackage) =>
  task('Đánh dấu “Đã thanh toán xong”', !!thanh_toan?.xong, 'tt', { path: 'thanh_toan.xong' })

/** The other procedures have six steps; documents stand in the step in which they are made. */
export function cacBuoc(pack: ProcurementPackage): Step[] {
  const { items, ncc, hd, bao_gia } = pack
  const procedure = quyTrinhGoi(pack)
  const documents = vanBanCuaGoi(pack)
  // Passes the package along because the step of a paper can depend on it. A paper whose step is
  // not among those built below is not listed by them.
  const of = (number: number) => documents.filter((paper) => buocCuaVanBan(paper, pack) === number)
  const dates = (number: number) => of(number).flatMap((paper) => viecNgay(pack, paper))
  if (pack.hinh_thuc === 'duoi_50')
    return cacBuocDuoi50(pack, {
      items,
      ncc,
      chung_tu: pack.chung_tu ?? {},
      quyTrinh: procedure,
      viecNgay: dates,
      filled,
    })

  // The first quotation without a name, to which the task leads. With 0 and 2 named and 1 empty,
  // the path becomes bao_gia.1.ten; with all three named it falls back to 0, so the path stays
  // valid.
  const [unnamed = 0] = [0, 1, 2].filter((column) => !filled(bao_gia?.[column]?.ten))
  // An unset kh_loai counts as planned, so the number of the plan decision is asked for unless the
  // package is marked 'phat_sinh'.
  const ofPlan = pack.hinh_thuc === 'chi_dinh' && pack.kh_loai !== 'phat_sinh'
  const read = { buttonId: 'btnDocBaoGia' }
  // The deadline yc_han is asked for only where the set holds a document dated by 'yc'.
  const answers = boVanBan(pack).some(({ dayCode }) => dayCode === 'yc')
  // Holds the first contractor field that is still empty, and undefined when all are filled, so
  // the task is done when this is not set. With mst and tk empty it is 'mst' and leads to ncc.mst;
  // with no ten it leads to the button for choosing a contractor.
  const known = (['ten', 'dc', 'mst', 'dd', 'tk', 'nh'] as const).find((key) => !filled(ncc[key]))
  const units = dsSuDung(pack)
  // The place in this list is the step number less one, and it must agree with STEP_NAMES and with
  // the numbers given to dates(). Moving a group would put its tasks under another step's name and
  // documents.
  const tasks: Task[][] = [
    [...beginning(pack), ...dates(1), task('Hạn chót nhận báo giá', filled(pack.tm.han), 'vb', { path: 'tm.han' })],
    [
      task(
        'Giá của 3 báo giá cho mọi dòng hàng (🤖 Đọc báo giá)',
        every(items, ({ g }) => [0, 1, 2].every((column) => asNumber(g?.[column]) > 0)),
        'hang',
        read,
      ),
      task('Tên 3 đơn vị báo giá', [0, 1, 2].every((column) => filled(bao_gia?.[column]?.ten)), 'hang', { path: `bao_gia.${unnamed}.ten` }), // prettier-ignore
      task('Thuế suất VAT từng dòng', every(items, ({ vat }) => filled(vat)), 'hang', read), // prettier-ignore
      task('Lưu file 3 báo giá vào gói', ['0', '1', '2'].every((column) => hasFile(pack, column)), 'hang', read), // prettier-ignore
      task('Hình thức đúng theo giá dự toán', procedure.level === 'ok' || procedure.level === 'luuy', 'chung', {
        path: 'hinh_thuc',
      }),
    ],
    [
      ...(ofPlan
        ? [task('Số Quyết định duyệt kế hoạch mua sắm năm', filled(pack.kh_ms?.so), 'chung', { path: 'kh_ms.so' })]
        : []),
      ...dates(3),
    ],
    [
      task('Chọn nhà thầu, đủ thông tin', !known, 'hd', known && known !== 'ten' ? { path: `ncc.${known}` } : { buttonId: 'chonNhaThau' }), // prettier-ignore
      task('Đối chiếu thông tin nhà thầu lấy từ báo giá', filled(ncc.ten) && !pack.ncc_can_kiem?.length, 'hd', {
        buttonId: 'btnDaDoiChieu',
      }),
      task('Đơn giá nhà thầu sau thương thảo', every(items, ({ dg }) => asNumber(dg) > 0), 'hang', { path: 'items.0.dg' }), // prettier-ignore
      task('Chốt thời gian & cách thanh toán', !!hd.xac_nhan, 'hd', { buttonId: 'chonNhanhTT' }),
      ...(answers
        ? [
            task(
              pack.hinh_thuc === 'chi_dinh' ? 'Hạn nộp báo giá dự thầu' : 'Hạn phản hồi yêu cầu mua sắm',
              filled(pack.yc_han),
              'vb',
              { path: 'yc_han' },
            ),
          ]
        : []),
      ...dates(4),
    ],
    [
      task('Người của đơn vị sử dụng', units.length > 0 && units.every(({ ten }) => filled(ten)), 'vb', { path: 'sd_ds.0.ten' }), // prettier-ignore
      ...dates(5),
    ],
    [
      task('Số / ngày hoá đơn', filled(pack.hoa_don?.so), 'tt', { path: 'hoa_don.so' }),
      task('Lưu file hoá đơn vào gói', hasFile(pack, 'hd'), 'tt', { buttonId: 'btnTepHoaDon' }),
      paid(pack),
    ],
  ]
  // Turns places from 0 into step numbers from 1, so place 3 becomes step 4 with the papers of
  // step 4. STEP_NAMES needs a name for each group.
  return tasks.map((tasks, at) => step(at + 1, STEP_NAMES[at]!, tasks, of(at + 1)))
}
