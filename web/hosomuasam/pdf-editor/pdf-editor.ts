// "Sửa PDF": a window over the page for the small fixes that a file needs before it is filed. Nothing leaves the device.
import { onBack } from '#components/page/back-button'
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { toast } from '#hosomuasam/messages'
import { chooseFiles } from '#utils/offline/attachments'
import { askBeforeLeaving } from '#utils/page/leaving'
import { boNenTrang, xoayChuThich } from './core/annotations'
import { around, dangGo, nhanDi, nhanDup, nhanLen, nhanXuong, suaChuDangChon } from './layer'
import './pdf-editor.css'
import { taiVe, taoPdf } from './save'
import { taiThuVien, thanhPng, themFile, trangTrang } from './sources'
import {
  banSaoTrang,
  chuDangChon,
  chup,
  type CongCu,
  hoanTac,
  idMoi,
  khungNhin,
  lamLai,
  T,
  trangBiTac,
  type Trang,
} from './state'
import { cuonToi, khoaTrang, quenAnh, thoiQuanSat, timTrangXem, ve } from './view'

around.redraw = ve
askBeforeLeaving(() => T.chuaLuu)

/** Of the open editor: the phone's Back, and where the keyboard was before. */
let release = () => {}
let opener: Element | null = null

export async function moSuaPdf(files: readonly File[] = []) {
  if (T.nen) return
  const nen = document.createElement('div')
  nen.className = 'pdf-sua'
  nen.setAttribute('role', 'dialog')
  nen.setAttribute('aria-label', 'Sửa PDF')
  Object.assign(T, { nen, cong: 'chon', dam: false, xem: 0 })
  opener = document.activeElement
  document.body.append(nen)
  release = onBack(dong)
  document.documentElement.style.overflow = 'hidden'
  listen(nen)
  ve('Đang tải công cụ PDF…')
  nen.querySelector('button')?.focus()
  try {
    await taiThuVien()
  } catch (error) {
    console.error(error)
    if (T.nen === nen) ve(`⚠ ${(error as Error).message} — bấm ✕ để đóng`)
    return
  }
  if (T.nen !== nen) return
  ve()
  if (files.length) await moFile(files)
}

async function moFile(files: readonly File[]) {
  ve('Đang mở file…')
  await themFile(files)
  ve()
}

export async function dong() {
  const nen = T.nen
  if (!nen) return
  const sure =
    !T.chuaLuu ||
    (await ask({
      title: 'Đóng công cụ Sửa PDF?',
      text: 'Thay đổi chưa lưu sẽ mất.',
      yes: 'Đóng, bỏ thay đổi',
      no: 'Ở lại',
      danger: true,
    }))
  if (T.nen !== nen) return
  if (!sure) return ve()
  release()
  document.removeEventListener('keydown', phimTat, true)
  removeEventListener('pointermove', nhanDi)
  removeEventListener('pointerup', nhanLen)
  removeEventListener('pointercancel', nhanLen)
  thoiQuanSat()
  quenAnh()
  for (const { js } of T.nguon) void js.destroy()
  nen.remove()
  document.documentElement.style.overflow = ''
  khoaTrang(false)
  if (opener instanceof HTMLElement) opener.focus()
  Object.assign(T, {
    nen: null,
    nguon: [],
    trang: [],
    chonCt: null,
    lich: [],
    lui: [],
    tenRa: 'tai-lieu',
    chuaLuu: false,
  })
}

// ---- commands

async function luu(pages: readonly Trang[] = T.trang, name = `${T.tenRa}-da-sua`) {
  if (!pages.length) return
  const whole = pages === T.trang
  const state = T.lich.at(-1)
  ve('Đang tạo file PDF…')
  try {
    const saved = await taiVe(await taoPdf(pages), `${name}.pdf`)
    // What was changed while the person chose the place is not in the file.
    if (whole && saved && T.trang === pages && T.lich.at(-1) === state) T.chuaLuu = false
  } catch (error) {
    console.error(error)
    toast(`Không lưu được PDF: ${reasonOf(error)}`, 'loi')
  }
  ve()
}

/** On the page in view, in the middle of what is seen of it. */
export async function chenAnh(file: Blob) {
  if (!T.trang.length) return toast('Mở file PDF trước đã', 'vang')
  const clear = await ask({
    title: 'Bỏ nền trắng của ảnh?',
    text: '(nên chọn OK với ảnh chụp chữ ký / con dấu trên giấy trắng)',
    yes: 'OK',
    no: 'Giữ nguyên ảnh',
  })
  const { src, rong, cao } = await thanhPng(file, clear ? boNenTrang : undefined)
  const k = T.xem
  const page = T.trang[k]
  if (!page) return
  const { width, height } = khungNhin(page)
  const w = Math.min(160, 0.4 * width)
  const h = (w * cao) / rong
  const view = T.nen!.querySelector('.pdf-xem')!.getBoundingClientRect()
  const layer = T.nen!.querySelector(`[data-lop="${k}"]`)!.getBoundingClientRect()
  const middle = ((view.top + view.bottom) / 2 - layer.top) / T.zoom
  chup()
  page.chu.push({
    loai: 'anh',
    x: (width - w) / 2,
    y: Math.max(10, Math.min(middle - h / 2, height - 10 - h)),
    w,
    h,
    src,
  })
  T.cong = 'chon'
  T.chonCt = { k, i: page.chu.length - 1 }
  ve()
  toast('Kéo ảnh tới chỗ cần đặt, kéo ô xanh ở góc để đổi cỡ')
}

function xoay(clockwise: boolean) {
  const pages = trangBiTac()
  if (!pages.length) return
  chup()
  for (const page of pages) {
    const { width, height } = khungNhin(page)
    xoayChuThich(page, clockwise, width, height)
    page.xoay = (page.xoay + (clockwise ? 90 : 270)) % 360
  }
  ve()
  cuonToi(T.trang.indexOf(pages[0]!))
}

function phong(by: number) {
  const { xem } = T
  T.zoom = Math.round(Math.min(3, Math.max(0.5, T.zoom + by)) * 100) / 100
  ve()
  setTimeout(() => cuonToi(xem), 50)
}

const commands = {
  async mo() {
    const files = await chooseFiles('.pdf,application/pdf,image/*', { multiple: true })
    if (files.length) await moFile(files)
  },
  undo() {
    hoanTac()
    ve()
  },
  redo() {
    lamLai()
    ve()
  },
  luu: () => luu(),
  async anh() {
    if (!T.trang.length) return toast('Mở file PDF trước đã', 'vang')
    const [file] = await chooseFiles('image/*')
    if (file) await chenAnh(file)
  },
  dam: () => suaChuDangChon({ dam: !T.dam }),
  xoayT: () => xoay(false),
  xoayP: () => xoay(true),
  nhan() {
    const pages = trangBiTac()
    if (!pages.length) return
    chup()
    T.trang = T.trang.flatMap((page) =>
      pages.includes(page) ? [page, { ...banSaoTrang(page), id: idMoi(), chon: false }] : [page],
    )
    T.chonCt = null
    ve()
  },
  async trang() {
    const nguon = await trangTrang()
    chup()
    const at = T.trang.length ? T.xem + 1 : 0
    T.trang.splice(at, 0, { id: idMoi(), nguon, so: 0, xoay: 0, chu: [], chon: false })
    T.chonCt = null
    ve()
    cuonToi(at)
  },
  xoaTr() {
    const pages = trangBiTac()
    if (!pages.length) return
    if (pages.length === T.trang.length) return toast('Không xoá hết mọi trang — dùng ✕ đóng nếu muốn bỏ file', 'vang')
    chup()
    T.trang = T.trang.filter((page) => !pages.includes(page))
    T.xem = Math.min(T.xem, T.trang.length - 1)
    T.chonCt = null
    ve()
    toast(`Đã xoá ${pages.length} trang (↶ để hoàn tác)`)
  },
  async tach() {
    const pages = T.trang.filter(({ chon }) => chon)
    if (!pages.length) return toast('Tích ô ở các trang cần tách (cột trái) trước', 'vang')
    await luu(pages, `${T.tenRa}-tach-${pages.length}-trang`)
  },
  nho: () => phong(-0.25),
  to: () => phong(0.25),
  dong,
}

export async function lenh(key: string) {
  try {
    await commands[key as keyof typeof commands]?.()
  } catch (error) {
    console.error(error)
    toast(reasonOf(error), 'loi')
  }
}

// ---- what the person does

/** The thumbnail that is being dragged. */
let keo = -1

/** Behind the target when the pointer is below its middle. */
function dropPlace(event: DragEvent) {
  const target = (event.target as HTMLElement).closest<HTMLElement>('[data-nho]')
  if (!target) return undefined
  const { top, height } = target.getBoundingClientRect()
  const after = event.clientY > top + height / 2
  return { target, after, at: Number(target.dataset.nho) + Number(after) }
}
function clearMarks() {
  for (const one of T.nen?.querySelectorAll('.pdf-truoc, .pdf-sau') ?? []) one.classList.remove('pdf-truoc', 'pdf-sau')
}

export function doiThuTu(from: number, at: number) {
  if (at === from || at === from + 1) return
  chup()
  const [page] = T.trang.splice(from, 1)
  T.trang.splice(at > from ? at - 1 : at, 0, page!)
  T.chonCt = null
  ve()
}

function listen(nen: HTMLElement) {
  document.addEventListener('keydown', phimTat, true)
  nen.addEventListener('pointerdown', nhanXuong)
  nen.addEventListener('dblclick', nhanDup)
  addEventListener('pointermove', nhanDi)
  addEventListener('pointerup', nhanLen)
  addEventListener('pointercancel', nhanLen)
  nen.addEventListener('scroll', timTrangXem, { capture: true, passive: true })
  nen.addEventListener('click', ({ target }) => {
    const element = target as HTMLElement
    const { lenh: key, cong, mau } = element.closest<HTMLElement>('[data-lenh], [data-cong], [data-mau]')?.dataset ?? {}
    if (key) return void lenh(key)
    if (mau) return suaChuDangChon({ mau })
    if (cong) {
      T.cong = cong as CongCu
      return ve()
    }
    const thumb = element.closest<HTMLElement>('[data-nho]')
    if (thumb && !element.closest('label')) cuonToi(Number(thumb.dataset.nho))
  })
  nen.addEventListener('change', ({ target }) => {
    const field = target as HTMLInputElement | HTMLSelectElement
    const { dat, chon } = field.dataset
    if (dat) suaChuDangChon({ [dat]: Number(field.value) })
    if (chon) {
      T.trang[Number(chon)]!.chon = (field as HTMLInputElement).checked
      ve()
    }
  })
  nen.addEventListener('dragstart', (event) => {
    keo = Number((event.target as HTMLElement).closest<HTMLElement>('[data-nho]')?.dataset.nho ?? -1)
    if (keo >= 0) event.dataTransfer?.setData('text/plain', String(keo + 1)) // some browsers drag nothing without it
  })
  nen.addEventListener('dragend', () => {
    keo = -1
    clearMarks()
  })
  // Files belong to the editor alone: the page behind it hears nothing of them.
  for (const kind of ['dragover', 'dragleave', 'drop'] as const)
    nen.addEventListener(kind, (event) => {
      event.preventDefault()
      event.stopPropagation()
      clearMarks()
      const place = keo >= 0 ? dropPlace(event) : undefined
      if (kind === 'dragover') place?.target.classList.add(place.after ? 'pdf-sau' : 'pdf-truoc')
      if (kind !== 'drop') return
      const files = [...(event.dataTransfer?.files ?? [])]
      if (place) doiThuTu(keo, place.at)
      else if (keo < 0 && files.length) void moFile(files)
    })
}

export function phimTat(event: KeyboardEvent) {
  const { target } = event
  const typed = dangGo() || (target instanceof HTMLElement && target.matches('input, select, textarea'))
  if (typed || document.querySelector('#dialogs .modal')) return
  const key = event.key.toLowerCase()
  const command = event.ctrlKey || event.metaKey
  const run = (name: keyof typeof commands) => {
    event.preventDefault()
    event.stopPropagation()
    void lenh(name)
  }
  if (command && key === 'z') run(event.shiftKey ? 'redo' : 'undo')
  else if (command && key === 'y') run('redo')
  else if (command && key === 's') run('luu')
  else if (key === 'escape') {
    if (!T.chonCt) return run('dong')
    T.chonCt = null
    ve()
  } else if ((key === 'delete' || key === 'backspace') && chuDangChon()) {
    event.preventDefault()
    chup()
    T.trang[T.chonCt!.k]!.chu.splice(T.chonCt!.i, 1)
    T.chonCt = null
    ve()
  }
}
