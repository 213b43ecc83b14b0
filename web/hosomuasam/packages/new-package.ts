// New packages: empty, copied, for practice, or with content that somebody else wrote down. Each takes the signers of the
// department that draws it up.
import { html } from 'lit-html'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { cvCua, type DepartmentEntry, nguoiCuaPhong, tenCd } from '#hosomuasam/core/people'
import { banSao, goiMoi } from '#hosomuasam/core/package'
import { duLieuTapDuot, practiceDeadline } from '#hosomuasam/core/practice'
import { hasHandler, on } from '#hosomuasam/events'
import { showDialog } from '#hosomuasam/messages'
import { page } from '#hosomuasam/page'
import { phongCuaToi, taiNhanSu } from '#hosomuasam/people/personnel'
import { C_GOI, type ProcurementPackage, type MainDepartment, type Signers } from '#records/procurement'
import { today } from '#utils/dates'
import { collection, db, doc, serverTimestamp } from '#utils/db'
import { fieldAt } from '#utils/documents/field-at'
import { saveVersion } from '#hosomuasam/versioned-save'
import { loadSettings, loadLatestChanges } from './lists'
import { moGoi, leavePackage } from './open-package'

/** Null: no department is known, the settings' signers apply. */
async function chonPhongLap(): Promise<DepartmentEntry | null | 'huy'> {
  try {
    await taiNhanSu()
  } catch (error) {
    console.error('[hosomuasam] danh sách nhân sự', error)
    return null
  }
  const own = phongCuaToi()
  if (me.isAdmin && page.departments.length) return chooseAny(own)
  return own.length > 1 ? chooseOwn(own) : (own[0] ?? null)
}

const title = 'Lập hồ sơ cho phòng nào?'

function chooseAny(own: DepartmentEntry[]) {
  const all = [...own, ...page.departments.filter((one) => !own.includes(one))]
  return new Promise<DepartmentEntry | 'huy'>((answer) =>
    showDialog(
      title,
      html`<p>
          Tài khoản quản trị lập hộ được cho mọi phòng. Hồ sơ mới lấy thành phần ký mặc định của phòng được chọn (sửa
          riêng trong từng hồ sơ được).
        </p>
        ${selectField(
          'phongLap',
          'Phòng thực hiện chính',
          all.map(
            (one) =>
              html`<option value=${one.id}>
                ${one.ma} —
                ${one.ten_day}${own.includes(one) ? ' (phòng của bạn)' : ''}${
                  page.departmentSigners[one.ma] ? '' : ' · chưa lưu mặc định'
                }
              </option>`,
          ),
        )}`,
      [
        {
          label: 'Tạo hồ sơ',
          look: 'main',
          run: (element) => answer(all.find(({ id }) => id === element.querySelector('select')!.value) ?? 'huy'),
        },
        { label: 'Huỷ' },
      ],
      () => answer('huy'), // after a choice it changes nothing any more
    ),
  )
}

function chooseOwn(own: DepartmentEntry[]) {
  return new Promise<DepartmentEntry | 'huy'>((answer) =>
    showDialog(
      title,
      `Bạn thuộc ${own.length} phòng. Hồ sơ mới lấy thành phần ký mặc định của phòng được chọn (sửa riêng trong từng hồ sơ được).`,
      [
        ...own.map((one) => ({
          label: `${one.ma} — ${one.ten}${page.departmentSigners[one.ma] ? '' : ' (chưa lưu mặc định)'}`,
          look: 'main' as const,
          run: () => answer(one),
        })),
        { label: 'Huỷ' },
      ],
      () => answer('huy'),
    ),
  )
}

/** A department's saved signers, else the settings' with the department's own head. */
export function tpMacDinhPhong(department?: DepartmentEntry | null): { pb: MainDepartment; nguoi_ky: Signers } {
  const saved = department && page.departmentSigners[department.ma]
  if (saved) return banSao(saved)
  const { pb, nguoi_ky } = goiMoi(page.settings)
  if (!department || department.ma === pb.ma) return { pb, nguoi_ky }
  const listed = page.settings.phong.find(({ ma }) => ma === department.ma)
  const head = nguoiCuaPhong(page.people, department)[0]
  return {
    nguoi_ky,
    pb: {
      ma: department.ma,
      ten: department.ten,
      dept: department.id,
      email: listed?.email ?? '',
      tp: head ? { ten: head.nguoi.ten, xh: head.nguoi.xh } : banSao(listed?.tp ?? { ten: '', xh: 'Ông' }),
      cv: head ? cvCua(head.cd, department.ma) : `Trưởng phòng ${department.ma}`,
      cd: head ? tenCd(head.cd) : '',
    },
  }
}

/** What a copy takes over; days, numbers, files and signatures are the new package's own. */
const COPIED = 'ten_goi mo_ta du_an nguon_von dia_diem vat_pct items bao_gia ncc ncc_can_kiem pb hd sd tm nt'.split(
  ' ',
) as (keyof ProcurementPackage)[]

const LEARNED: [path: string, label: string, unit: string][] = [
  ['tm.han_gio', 'giờ hạn chót', ''],
  ['hd.tg', 'thời gian thực hiện', ' ngày'],
  ['hd.bh_thang', 'bảo hành', ' tháng'],
]

/** Where signed packages agree on another value than the default one. */
function takeLessons(pack: ProcurementPackage) {
  const notes: string[] = []
  for (const [path, label, unit] of LEARNED) {
    const learned = page.lessons.mac[path]
    if (!learned || String(learned.v) === String(fieldAt(pack, path) ?? '')) continue
    const [part, field] = path.split('.') as [keyof ProcurementPackage, string]
    Object.assign(pack[part] as object, { [field]: learned.v })
    notes.push(`${label} ${learned.v}${unit} (${learned.n} hồ sơ)`)
  }
  return notes
}

export interface NewPackage {
  /** A package to copy. */
  source?: ProcurementPackage | null
  /** Content to lay over the new package. */
  content?: Partial<ProcurementPackage>
  /** Deadline for quotations. */
  deadline?: string
  /** Asks for the department also for a copy or given content. */
  asksDepartment?: boolean
}

let making = false

/** Makes it and opens it; a refused write is an error. */
export async function taoGoi(wanted: NewPackage = {}) {
  if (making) return // a second press
  making = true
  try {
    if (await leavePackage()) await make(wanted)
  } finally {
    making = false
  }
}

async function make({ source, content, deadline, asksDepartment }: NewPackage) {
  // A page stays open for days: the year's plan or the signers may be others by now.
  await loadSettings().catch(console.warn)
  const department = (!source && !content) || asksDepartment ? await chonPhongLap() : null
  if (department === 'huy') return
  const { uid = '' } = me.record ?? {}
  const pack = goiMoi(page.settings, uid)
  if (department) {
    Object.assign(pack, tpMacDinhPhong(department))
    if (pack.pb.email) pack.tm.email = pack.pb.email
  }
  if (source) {
    // Project and budget as they are proposed name the year: last year's money buys nothing this year.
    const { du_an, nguon_von } = goiMoi(undefined, '', source.ngay_tao)
    const isProposed = (field: keyof ProcurementPackage) => [du_an, nguon_von].includes(source[field] as string)
    for (const field of COPIED)
      if (source[field] !== undefined && !isProposed(field)) Object.assign(pack, { [field]: banSao(source[field]) })
    delete pack.tm.han
    pack.ten_goi = `${source.ten_goi} (bản sao)`
    if (source.id) pack.sao_tu = source.id
  }
  if (content) Object.assign(pack, banSao(content))
  if (deadline) pack.tm.han = deadline
  const notes = source || content ? [] : takeLessons(pack)

  const name = me.name
  const stamps = { tao_luc: serverTimestamp(), sua_luc: serverTimestamp(), tao_boi_ten: name, sua_boi: uid }
  const ref = doc(collection(db, C_GOI))
  await saveVersion(ref, { ...pack, ...stamps, sua_boi_ten: name }, 0)
  await loadLatestChanges().catch(console.error) // it is made all the same
  page.tab = 'chung'
  await moGoi(ref.id)
  void beginWithName()
  if (notes.length)
    showToast(`Theo kinh nghiệm các hồ sơ đã ký trước: ${notes.join(', ')} — sửa được nếu gói này khác.`, 'info')
}

/** Its fields come some frames after the package's head. What is typed meanwhile would press the button of before. */
async function beginWithName() {
  const field = () => document.getElementById('f_ten_goi')
  for (let left = 40; left && !field(); left--) await new Promise((done) => setTimeout(done, 25))
  field()?.focus()
}

const start = (wanted: () => NewPackage) => () =>
  taoGoi(wanted()).catch((error: unknown) => {
    console.error(error)
    showToast(`Chưa tạo được: ${reasonOf(error)}`, 'error')
    redraw()
  })

const goiTrong = start(() => ({}))

function chonLoaiHoSoMoi() {
  if (!hasHandler('#btnBangKe')) return void goiTrong() // the statements are not there yet
  showDialog(
    'Lập hồ sơ mới',
    html`<p>🛒 Mua sắm / sửa chữa — có báo giá, dự toán, hợp đồng (nhỏ lẻ, chỉ định thầu, dưới 50 triệu).</p>
      <p class="mb-0">
        🧾 Thanh toán chi phí định kỳ — khoản chi hộ bằng thẻ theo tờ trình chủ trương (Claude AI, Google Cloud…): đọc
        hoá đơn + biên nhận, tra tỷ giá, lập bảng kê và giấy thanh toán (như bộ tháng 8).
      </p>`,
    [
      { label: '🛒 Gói mua sắm / sửa chữa', look: 'main', run: () => void goiTrong() },
      { label: '🧾 Thanh toán chi phí định kỳ', run: () => document.getElementById('btnBangKe')?.click() },
    ],
  )
}

on('click', '#btnGoiMoi', chonLoaiHoSoMoi)
on('click', '#btnGoiMoi2', goiTrong)
on('click', '#btnNhanBan', start(() => ({ source: page.package && { ...page.package, id: page.packageId } }))) // prettier-ignore
on(
  'click',
  '#btnGoiTap, #btnGoiTap2',
  start(() => ({ content: duLieuTapDuot(today()), deadline: practiceDeadline(today()) })),
)
