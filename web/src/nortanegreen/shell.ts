// The frame of the footprint's page: sign-in gate, the open period, its result, and one screen at a time.
import { html } from 'lit-html'
import { button } from '#components/button'
import { keyed } from 'lit-html/directives/keyed.js'
import { reasonOf } from '#utils/reason'
import { inAddress, linkedTab, tabsInAddress } from '#components/page/place'
import { drawNow, failure, redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import { forgetMessages } from '#components/toast'
import { carbonApi } from '#nortanegreen/api/api'
import { SCREENS } from '#nortanegreen/screen-titles'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { signIn } from '#nortanegreen/ui/sign-in'
import { parts } from '#nortanegreen/ui/parts'
import type { CarbonPeriod } from '#records/carbon'
import { deviceText } from '#utils/device-store'
import { publish } from '#utils/modules'
import { isSampleCompany } from '#utils/settings'
import { manHinh, type MenuEntry } from './screens'

export const NO_RIGHT = 'Tài khoản chỉ có quyền xem'
export const LOCKED = 'Kỳ báo cáo đang khóa số liệu'

/** What the frame shows around the screen. */
export const frameState = {
  tieuDe: '',
  ky: '',
  phu: '',
  /** The menu leads nowhere while nobody may come in. */
  khoa: true,
  menuMo: false,
  dsKy: [] as { id: number; nhan: string }[],
  /** How much is running. */
  dangNap: 0,
  /** It takes a while by now. */
  cham: false,
  /** Colleagues have changed something that the result in front was reckoned from. */
  daDoi: false,
}

/** From what it was. */
let tinhTu = ''

export const pageContext: ScreenContext = {
  duAnId: null,
  duAn: null,
  doanhNghiep: null,
  kyKhoa: false,
  ketQua: null,
  lciDS: [],
  phien: null,
  heThong: null,
  manHinhHienTai: 0,
  coQuyen: (right) => !!pageContext.phien?.quyen.includes(right),
  duocSua: () => !whyLocked(),
  veLai: () =>
    boLo && pageContext.duAnId && !pageContext.dangSua ? docLai() : moManHinh(pageContext.manHinhHienTai, true),
  tinhLai,
  napLaiDuAn,
  napLaiDuAnHienTai,
  napLaiPhien,
  chonDuAn,
  whileBusy: cho,
  async loadScreen(title) {
    const screen = manHinh.find(({ ten }) => ten === title)
    if (screen) await tai(screen)
  },
  moManHinhTheoTen(title) {
    const at = manHinh.findIndex(({ ten }) => ten === title)
    if (at >= 0) void moManHinh(at)
    return at >= 0
  },
}

// The screen and the period in front stand in the address.
tabsInAddress({
  front: () => (frameState.khoa ? undefined : manHinh[pageContext.manHinhHienTai]?.khoa),
  open: (key) => moManHinh(Math.max(0, placeOf(key))),
})
const placeOf = (key = '') => manHinh.findIndex(({ khoa }) => khoa === key)
pageContext.manHinhHienTai = Math.max(0, placeOf(linkedTab()))
const linkedPeriod = inAddress('ky', {
  read: () => (pageContext.duAnId ? String(pageContext.duAnId) : ''),
  take: (id) => id && chonDuAn(id),
})

/** Why the person may not write now. */
export function whyLocked() {
  if (!pageContext.coQuyen('sua_du_lieu')) return NO_RIGHT
  return pageContext.kyKhoa ? LOCKED : ''
}

function baoLoi(error: unknown) {
  console.error(error)
  showToast(reasonOf(error), 'error')
}

/** Holds the page while something runs, and tells of it when it takes a while. */
async function cho<Answer>(work: () => Promise<Answer>) {
  frameState.dangNap++
  const slow = setTimeout(() => {
    frameState.cham = true
    redraw()
  }, 300)
  redraw()
  try {
    return await work()
  } finally {
    clearTimeout(slow)
    if (!--frameState.dangNap) frameState.cham = false
    redraw()
  }
}

// ---- screens

/** Titles that need no open period. */
const WITHOUT_PERIOD: string[] = [SCREENS.quanTri, SCREENS.taiKhoan]
const WRITES = /^(sửa|xóa|thêm|chép|gỡ|chấm|bỏ|nhân bản|ghi|đính kèm)/

/** Buttons that write are recognised by how their captions begin. */
function apDungQuyen() {
  const reason = whyLocked()
  if (!reason) return
  // In January last year is closed and still open here: from its row the new year is made. Each row has its own lock.
  if (reason === LOCKED && manHinh[pageContext.manHinhHienTai]?.ten === SCREENS.quanTri) return
  const opens = reason === LOCKED && pageContext.coQuyen('quan_tri')
  for (const button of document.querySelectorAll<HTMLButtonElement>('#noi-dung button')) {
    if (!WRITES.test(button.textContent.trim().normalize('NFC').toLowerCase())) continue
    if (opens && button.id === 'sua-du-an') continue
    button.disabled = true
    button.title = reason
  }
}

function hien(content: () => unknown) {
  show('noi-dung', () => {
    queueMicrotask(apDungQuyen) // once it is drawn
    // Buttons that were closed by hand do not come back in the same element.
    return keyed(`${whyLocked()} ${pageContext.coQuyen('quan_tri')}`, content())
  })
}

function dat(title: string, icon: string) {
  Object.assign(frameState, { tieuDe: title, ky: icon })
  redraw()
}

let turn = 0
/** A screen that is pressed while the period is still being read waits for it. */
let opening: Promise<unknown> = Promise.resolve()

async function tai(screen: MenuEntry) {
  if (!screen.ve) Object.assign(screen, ((await screen.tai()) as Record<string, Screen>)[screen.khoa])
}

/** `again`: the screen stays, with its place and what was typed. */
export async function moManHinh(index: number, again = false): Promise<void> {
  const screen = manHinh[index]
  if (!screen) return
  const mine = ++turn
  pageContext.manHinhHienTai = index
  if (!again) forgetMessages()
  // A colleague's change draws the screen again: the menu that somebody is choosing from stays.
  if (!again) {
    pageContext.dangSua = null
    frameState.menuMo = false
  }
  dat(screen.ten, screen.ky)
  if (!pageContext.duAnId && !WITHOUT_PERIOD.includes(screen.ten))
    return hien(() =>
      parts.trong(
        'Chưa chọn kỳ báo cáo',
        'Vào mục Doanh nghiệp & kỳ để tạo kỳ mới, hoặc nạp bộ dữ liệu mẫu để bắt đầu.',
      ),
    )
  await cho(async () => {
    try {
      await tai(screen)
      if (!WITHOUT_PERIOD.includes(screen.ten)) await opening.catch(() => {}) // `chonDuAn` tells why
      await screen.nap?.(pageContext)
      if (mine !== turn) return // another one was opened meanwhile
      hien(() => keyed(screen, screen.ve!(pageContext)))
      if (!again) scrollTo(0, 0)
      drawNow()
      screen.sauKhiVe?.(pageContext)
    } catch (error) {
      if (mine !== turn) return
      console.error(error)
      hien(() => failure('Không mở được màn hình này.', reasonOf(error), () => void moManHinh(index)))
    }
  })
}

/** A template with a hundred lines comes as a hundred changes. */
const DELAY_MS = 300
let planned: ReturnType<typeof setTimeout> | undefined
/** Colleagues changed something while the person was entering quantities; perhaps they closed the year. */
let boLo = false

/** Data of the open period have changed, here or elsewhere. */
export function khiDoiDuLieu() {
  if (frameState.khoa || !pageContext.duAnId) return
  if (pageContext.dangSua) {
    boLo = true
    pageContext.dangSua()
  } else planned ??= setTimeout(() => void docLai(), DELAY_MS)
}

async function docLai() {
  planned = undefined
  const id = pageContext.duAnId
  if (!id || pageContext.dangSua) return
  boLo = false
  try {
    // Somebody may have locked it.
    const [duAn, kyKhoa] = await Promise.all([carbonApi.duAn.lay(id), carbonApi.duAn.dangKhoa(id)])
    if (id !== pageContext.duAnId) return
    Object.assign(pageContext, { duAn, kyKhoa })
    capNhatTieuDePhu()
    frameState.daDoi ||= !!pageContext.ketQua && id === pageContext.duAnId && carbonApi.tinh.dauVao(id) !== tinhTu
  } catch (error) {
    console.warn(error)
    return napLaiDuAn(true).catch(baoLoi) // or deleted it
  }
  await pageContext.veLai()
}

// ---- the open period

async function napDanhSachDuAn(): Promise<CarbonPeriod[]> {
  const periods = await carbonApi.duAn.danhSach()
  const enterprises = periods.length ? await carbonApi.doanhNghiep.danhSach() : []
  frameState.dsKy = periods.map(({ id, ma, ky_du_lieu, doanh_nghiep_id }) => {
    const owner = enterprises.find((one) => one.id === doanh_nghiep_id)
    const name = `${owner?.ma || owner?.ten || ''} · ${ma}`
    return { id, nhan: ky_du_lieu ? `${name} — ${ky_du_lieu}` : name }
  })
  redraw()
  return periods
}

let choice = 0

export async function chonDuAn(period: number | string | null) {
  const mine = ++choice
  const id = Number(period) || null
  Object.assign(pageContext, { duAnId: id, ketQua: null, lciDS: [] })
  if (!id) {
    Object.assign(pageContext, { duAn: null, doanhNghiep: null, kyKhoa: false })
    frameState.phu = ''
    return pageContext.veLai()
  }
  try {
    opening = cho(async () => {
      const duAn = await carbonApi.duAn.lay(id)
      const [kyKhoa, enterprises] = await Promise.all([carbonApi.duAn.dangKhoa(id), carbonApi.doanhNghiep.danhSach()])
      if (mine !== choice) return
      const doanhNghiep = enterprises.find((one) => one.id === duAn.doanh_nghiep_id) ?? null
      Object.assign(pageContext, { duAn, kyKhoa, doanhNghiep })
      capNhatTieuDePhu()
    })
    await opening
  } catch (error) {
    if (mine !== choice) return
    baoLoi(error)
    return chonDuAn(null)
  }
  if (mine === choice) await tinhLai()
}

function capNhatTieuDePhu() {
  const names = [
    pageContext.doanhNghiep?.ten,
    pageContext.duAn?.ten || pageContext.duAn?.ma,
    pageContext.kyKhoa && '🔒 đã khóa số liệu',
  ]
  frameState.phu = names.filter(Boolean).join(' · ')
}

export async function tinhLai(save = false) {
  const id = pageContext.duAnId
  if (!id) return
  try {
    await cho(async () => {
      const from = carbonApi.tinh.dauVao(id)
      const result = await carbonApi.tinh.chay(id, save)
      if (id !== pageContext.duAnId) return
      pageContext.ketQua = result
      pageContext.lciDS = await carbonApi.danhMuc.lci(id)
      tinhTu = from
      frameState.daDoi = carbonApi.tinh.dauVao(id) !== from // somebody wrote meanwhile
    })
    if (save) showToast('Đã lưu kết quả lần tính.', 'success')
  } catch (error) {
    return baoLoi(error)
  }
  await pageContext.veLai()
}

async function napLaiDuAn(wasOpen: boolean) {
  const [first] = await napDanhSachDuAn()
  await (wasOpen ? chonDuAn(first?.id ?? null) : pageContext.veLai())
}

async function napLaiDuAnHienTai() {
  await napDanhSachDuAn()
  await chonDuAn(pageContext.duAnId)
}

async function napLaiPhien() {
  pageContext.phien = await carbonApi.phien.trangThai()
  await pageContext.veLai()
}

// ---- start

const trong = () => {
  const own = button('Tự tạo doanh nghiệp mới', () => pageContext.moManHinhTheoTen(SCREENS.quanTri))
  const sample = html`<p>
      Bạn có thể nạp bộ dữ liệu kỳ 2025 của Cao Su Dorvan (07 dòng sản phẩm, 06 đội, 03 nhà máy, 89 hệ số phát thải, 371
      dòng LCI) để dùng ngay hoặc làm mẫu tham chiếu, hoặc tự tạo doanh nghiệp và kỳ mới từ đầu.
    </p>
    <span class="k-bar"> ${button('Nạp bộ dữ liệu Dorvan', napMau, { look: 'btn btn-primary' })} ${own} </span>`
  return parts.the('Cơ sở dữ liệu đang trống', isSampleCompany ? sample : own)
}

async function napMau() {
  try {
    const { du_an_id } = await cho(() => carbonApi.seed.dorvan())
    await napDanhSachDuAn()
    pageContext.manHinhHienTai = 0
    await chonDuAn(du_an_id)
  } catch (error) {
    baoLoi(error)
  }
}

/** Starts the page, and starts it again after a sign-in or when the database was replaced. */
export async function khoiDong(): Promise<void> {
  try {
    const session = (pageContext.phien = await cho(() => carbonApi.phien.trangThai()))
    frameState.khoa = session.co_tai_khoan ? !session.nguoi_dung : carbonApi.LA_WEB
    if (frameState.khoa) {
      frameState.phu = ''
      dat('Đăng nhập', 'tai-khoan')
      await signIn.moKhoaPhien(session)
      return await khoiDong()
    }
    const periods = await cho(async () => {
      pageContext.heThong = await carbonApi.heThong.thongTin()
      return napDanhSachDuAn()
    })
    if (!periods.length) {
      Object.assign(pageContext, { duAnId: null, duAn: null, ketQua: null })
      dat('Bắt đầu', 'doanh-nghiep')
      return hien(trong)
    }
    const known = pageContext.duAnId ?? Number(linkedPeriod || deviceText('nortanegreen_ky'))
    await chonDuAn((periods.find(({ id }) => id === known) ?? periods[0]!).id)
  } catch (error) {
    console.error(error)
    show('noi-dung', () => failure('Chưa tải được dữ liệu.', reasonOf(error), () => void khoiDong()))
  }
}

publish({ khoiDong })
