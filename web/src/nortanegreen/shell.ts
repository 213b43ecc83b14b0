// The frame of the footprint's page: sign-in gate, the open period, its result, and one screen at a time.
import { html } from 'lit-html'
import { button } from '#components/button'
import { keyed } from 'lit-html/directives/keyed.js'
import { reasonOf } from '#utils/reason'
import { inAddress, linkedTab, tabsInAddress } from '#components/page/place'
import { drawNow, failure, redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import { forgetMessages } from '#components/toast'
import { api } from '#nortanegreen/api/api'
import { SCREENS } from '#nortanegreen/screen-titles'
import type { ManHinh, NguCanh } from '#nortanegreen/ui/screen'
import { DN } from '#nortanegreen/ui/sign-in'
import { TP } from '#nortanegreen/ui/parts'
import type { CarbonPeriod } from '#records/carbon'
import { deviceText } from '#utils/device-store'
import { publish } from '#utils/modules'
import { isSampleCompany } from '#utils/settings'
import { manHinh, type MucMenu } from './screens'

export const NO_RIGHT = 'Tài khoản chỉ có quyền xem'
export const LOCKED = 'Kỳ báo cáo đang khóa số liệu'

/** What the frame shows around the screen. */
export const khung = {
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

export const ctx: NguCanh = {
  duAnId: null,
  duAn: null,
  doanhNghiep: null,
  kyKhoa: false,
  ketQua: null,
  lciDS: [],
  phien: null,
  heThong: null,
  manHinhHienTai: 0,
  coQuyen: (right) => !!ctx.phien?.quyen.includes(right),
  duocSua: () => !lyDoKhoa(),
  veLai: () => (boLo && ctx.duAnId && !ctx.dangSua ? docLai() : moManHinh(ctx.manHinhHienTai, true)),
  tinhLai,
  napLaiDuAn,
  napLaiDuAnHienTai,
  napLaiPhien,
  chonDuAn,
  cho,
  async taiManHinh(title) {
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
  front: () => (khung.khoa ? undefined : manHinh[ctx.manHinhHienTai]?.khoa),
  open: (key) => moManHinh(Math.max(0, placeOf(key))),
})
const placeOf = (key = '') => manHinh.findIndex(({ khoa }) => khoa === key)
ctx.manHinhHienTai = Math.max(0, placeOf(linkedTab()))
const linkedPeriod = inAddress('ky', {
  read: () => (ctx.duAnId ? String(ctx.duAnId) : ''),
  take: (id) => id && chonDuAn(id),
})

/** Why the person may not write now. */
export function lyDoKhoa() {
  if (!ctx.coQuyen('sua_du_lieu')) return NO_RIGHT
  return ctx.kyKhoa ? LOCKED : ''
}

function baoLoi(error: unknown) {
  console.error(error)
  showToast(reasonOf(error), 'error')
}

/** Holds the page while something runs, and tells of it when it takes a while. */
async function cho<Answer>(work: () => Promise<Answer>) {
  khung.dangNap++
  const slow = setTimeout(() => {
    khung.cham = true
    redraw()
  }, 300)
  redraw()
  try {
    return await work()
  } finally {
    clearTimeout(slow)
    if (!--khung.dangNap) khung.cham = false
    redraw()
  }
}

// ---- screens

/** Titles that need no open period. */
const WITHOUT_PERIOD: string[] = [SCREENS.quanTri, SCREENS.taiKhoan]
const WRITES = /^(sửa|xóa|thêm|chép|gỡ|chấm|bỏ|nhân bản|ghi|đính kèm)/

/** Buttons that write are recognised by how their captions begin. */
function apDungQuyen() {
  const reason = lyDoKhoa()
  if (!reason) return
  // In January last year is closed and still open here: from its row the new year is made. Each row has its own lock.
  if (reason === LOCKED && manHinh[ctx.manHinhHienTai]?.ten === SCREENS.quanTri) return
  const opens = reason === LOCKED && ctx.coQuyen('quan_tri')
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
    return keyed(`${lyDoKhoa()} ${ctx.coQuyen('quan_tri')}`, content())
  })
}

function dat(title: string, icon: string) {
  Object.assign(khung, { tieuDe: title, ky: icon })
  redraw()
}

let turn = 0
/** A screen that is pressed while the period is still being read waits for it. */
let opening: Promise<unknown> = Promise.resolve()

async function tai(screen: MucMenu) {
  if (!screen.ve) Object.assign(screen, ((await screen.tai()) as Record<string, ManHinh>)[screen.khoa])
}

/** `again`: the screen stays, with its place and what was typed. */
export async function moManHinh(index: number, again = false): Promise<void> {
  const screen = manHinh[index]
  if (!screen) return
  const mine = ++turn
  ctx.manHinhHienTai = index
  if (!again) forgetMessages()
  // A colleague's change draws the screen again: the menu that somebody is choosing from stays.
  if (!again) {
    ctx.dangSua = null
    khung.menuMo = false
  }
  dat(screen.ten, screen.ky)
  if (!ctx.duAnId && !WITHOUT_PERIOD.includes(screen.ten))
    return hien(() =>
      TP.trong('Chưa chọn kỳ báo cáo', 'Vào mục Doanh nghiệp & kỳ để tạo kỳ mới, hoặc nạp bộ dữ liệu mẫu để bắt đầu.'),
    )
  await cho(async () => {
    try {
      await tai(screen)
      if (!WITHOUT_PERIOD.includes(screen.ten)) await opening.catch(() => {}) // `chonDuAn` tells why
      await screen.nap?.(ctx)
      if (mine !== turn) return // another one was opened meanwhile
      hien(() => keyed(screen, screen.ve!(ctx)))
      if (!again) scrollTo(0, 0)
      drawNow()
      screen.sauKhiVe?.(ctx)
    } catch (error) {
      if (mine !== turn) return
      console.error(error)
      hien(() => failure('Không mở được màn hình này.', reasonOf(error), () => void moManHinh(index)))
    }
  })
}

/** A template with a hundred lines comes as a hundred changes. */
const TOGETHER = 300
let planned: ReturnType<typeof setTimeout> | undefined
/** Colleagues changed something while the person was entering quantities; perhaps they closed the year. */
let boLo = false

/** Data of the open period have changed, here or elsewhere. */
export function khiDoiDuLieu() {
  if (khung.khoa || !ctx.duAnId) return
  if (ctx.dangSua) {
    boLo = true
    ctx.dangSua()
  } else planned ??= setTimeout(() => void docLai(), TOGETHER)
}

async function docLai() {
  planned = undefined
  const id = ctx.duAnId
  if (!id || ctx.dangSua) return
  boLo = false
  try {
    // Somebody may have locked it.
    const [duAn, kyKhoa] = await Promise.all([api.duAn.lay(id), api.duAn.dangKhoa(id)])
    if (id !== ctx.duAnId) return
    Object.assign(ctx, { duAn, kyKhoa })
    capNhatTieuDePhu()
    khung.daDoi ||= !!ctx.ketQua && id === ctx.duAnId && api.tinh.dauVao(id) !== tinhTu
  } catch (error) {
    console.warn(error)
    return napLaiDuAn(true).catch(baoLoi) // or deleted it
  }
  await ctx.veLai()
}

// ---- the open period

async function napDanhSachDuAn(): Promise<CarbonPeriod[]> {
  const periods = await api.duAn.danhSach()
  const enterprises = periods.length ? await api.doanhNghiep.danhSach() : []
  khung.dsKy = periods.map(({ id, ma, ky_du_lieu, doanh_nghiep_id }) => {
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
  Object.assign(ctx, { duAnId: id, ketQua: null, lciDS: [] })
  if (!id) {
    Object.assign(ctx, { duAn: null, doanhNghiep: null, kyKhoa: false })
    khung.phu = ''
    return ctx.veLai()
  }
  try {
    opening = cho(async () => {
      const duAn = await api.duAn.lay(id)
      const [kyKhoa, enterprises] = await Promise.all([api.duAn.dangKhoa(id), api.doanhNghiep.danhSach()])
      if (mine !== choice) return
      const doanhNghiep = enterprises.find((one) => one.id === duAn.doanh_nghiep_id) ?? null
      Object.assign(ctx, { duAn, kyKhoa, doanhNghiep })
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
  const names = [ctx.doanhNghiep?.ten, ctx.duAn?.ten || ctx.duAn?.ma, ctx.kyKhoa && '🔒 đã khóa số liệu']
  khung.phu = names.filter(Boolean).join(' · ')
}

export async function tinhLai(save = false) {
  const id = ctx.duAnId
  if (!id) return
  try {
    await cho(async () => {
      const from = api.tinh.dauVao(id)
      const result = await api.tinh.chay(id, save)
      if (id !== ctx.duAnId) return
      ctx.ketQua = result
      ctx.lciDS = await api.danhMuc.lci(id)
      tinhTu = from
      khung.daDoi = api.tinh.dauVao(id) !== from // somebody wrote meanwhile
    })
    if (save) showToast('Đã lưu kết quả lần tính.')
  } catch (error) {
    return baoLoi(error)
  }
  await ctx.veLai()
}

async function napLaiDuAn(wasOpen: boolean) {
  const [first] = await napDanhSachDuAn()
  await (wasOpen ? chonDuAn(first?.id ?? null) : ctx.veLai())
}

async function napLaiDuAnHienTai() {
  await napDanhSachDuAn()
  await chonDuAn(ctx.duAnId)
}

async function napLaiPhien() {
  ctx.phien = await api.phien.trangThai()
  await ctx.veLai()
}

// ---- start

const trong = () => {
  const own = button('Tự tạo doanh nghiệp mới', () => ctx.moManHinhTheoTen(SCREENS.quanTri))
  const sample = html`<p>
      Bạn có thể nạp bộ dữ liệu kỳ 2025 của Cao Su Dorvan (07 dòng sản phẩm, 06 đội, 03 nhà máy, 89 hệ số phát thải, 371
      dòng LCI) để dùng ngay hoặc làm mẫu tham chiếu, hoặc tự tạo doanh nghiệp và kỳ mới từ đầu.
    </p>
    <span class="k-bar">
      <button type="button" class="btn btn-primary" @click=${napMau}>Nạp bộ dữ liệu Dorvan</button>
      ${own}
    </span>`
  return TP.the('Cơ sở dữ liệu đang trống', isSampleCompany ? sample : own)
}

async function napMau() {
  try {
    const { du_an_id } = await cho(() => api.seed.dorvan())
    await napDanhSachDuAn()
    ctx.manHinhHienTai = 0
    await chonDuAn(du_an_id)
  } catch (error) {
    baoLoi(error)
  }
}

/** Starts the page, and starts it again after a sign-in or when the database was replaced. */
export async function khoiDong(): Promise<void> {
  try {
    const session = (ctx.phien = await cho(() => api.phien.trangThai()))
    khung.khoa = session.co_tai_khoan ? !session.nguoi_dung : api.LA_WEB
    if (khung.khoa) {
      khung.phu = ''
      dat('Đăng nhập', 'tai-khoan')
      await DN.moKhoaPhien(session)
      return await khoiDong()
    }
    const periods = await cho(async () => {
      ctx.heThong = await api.heThong.thongTin()
      return napDanhSachDuAn()
    })
    if (!periods.length) {
      Object.assign(ctx, { duAnId: null, duAn: null, ketQua: null })
      dat('Bắt đầu', 'doanh-nghiep')
      return hien(trong)
    }
    const known = ctx.duAnId ?? Number(linkedPeriod || deviceText('nortanegreen_ky'))
    await chonDuAn((periods.find(({ id }) => id === known) ?? periods[0]!).id)
  } catch (error) {
    console.error(error)
    show('noi-dung', () => failure('Chưa tải được dữ liệu.', reasonOf(error), () => void khoiDong()))
  }
}

publish({ khoiDong })
