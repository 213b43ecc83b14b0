// "Sửa PDF": a window over the page for the small fixes that a file needs before it is filed. Nothing leaves the device.
import { onBack } from '#components/page/back-button'
import { ask } from '#components/dialog'
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { chooseFiles } from '#utils/offline/attachments'
import { askBeforeLeaving } from '#utils/page/leaving'
import { clearPaper, xoayChuThich } from './core/annotations'
import { around, isTyping, onPointerMove, onDoubleClick, onPointerUp, onPointerDown, suaChuDangChon } from './layer'
import './pdf-editor.css'
import { taiVe, buildPdf } from './save'
import { taiThuVien, toPng, themFile, trangTrang } from './sources'
import {
  copyPage,
  selectedAnnotation,
  keepForUndo,
  type Tool,
  undo,
  idMoi,
  displayedFrame,
  redo,
  editor,
  affectedPages,
  type EditedPage,
} from './state'
import { scrollToPage, lockPage, forgetPictures, stopWatching, findPageInView, drawEditor } from './view'

around.redraw = drawEditor
askBeforeLeaving(() => editor.chuaLuu)

/** Of the open editor: the phone's Back, and where the keyboard was before. */
let release = () => {}
let opener: Element | null = null

export async function moSuaPdf(files: readonly File[] = []) {
  if (editor.nen) return
  const nen = document.createElement('div')
  nen.className = 'pdf-sua'
  nen.setAttribute('role', 'dialog')
  nen.setAttribute('aria-label', 'Sửa PDF')
  Object.assign(editor, { nen, cong: 'chon', dam: false, xem: 0 })
  opener = document.activeElement
  document.body.append(nen)
  release = onBack(closeEditor)
  document.documentElement.style.overflow = 'hidden'
  listen(nen)
  drawEditor('Đang tải công cụ PDF…')
  nen.querySelector('button')?.focus()
  try {
    await taiThuVien()
  } catch (error) {
    console.error(error)
    if (editor.nen === nen) drawEditor(`⚠ ${(error as Error).message} — bấm ✕ để đóng`)
    return
  }
  if (editor.nen !== nen) return
  drawEditor()
  if (files.length) await moFile(files)
}

async function moFile(files: readonly File[]) {
  drawEditor('Đang mở file…')
  await themFile(files)
  drawEditor()
}

export async function closeEditor() {
  const nen = editor.nen
  if (!nen) return
  const sure =
    !editor.chuaLuu ||
    (await ask({
      title: 'Đóng công cụ Sửa PDF?',
      text: 'Thay đổi chưa lưu sẽ mất.',
      yes: 'Đóng, bỏ thay đổi',
      no: 'Ở lại',
      danger: true,
    }))
  if (editor.nen !== nen) return
  if (!sure) return drawEditor()
  release()
  document.removeEventListener('keydown', phimTat, true)
  removeEventListener('pointermove', onPointerMove)
  removeEventListener('pointerup', onPointerUp)
  removeEventListener('pointercancel', onPointerUp)
  stopWatching()
  forgetPictures()
  for (const { js } of editor.nguon) void js.destroy()
  nen.remove()
  document.documentElement.style.overflow = ''
  lockPage(false)
  if (opener instanceof HTMLElement) opener.focus()
  Object.assign(editor, {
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

async function luu(pages: readonly EditedPage[] = editor.trang, name = `${editor.tenRa}-da-sua`) {
  if (!pages.length) return
  const whole = pages === editor.trang
  const state = editor.lich.at(-1)
  drawEditor('Đang tạo file PDF…')
  try {
    const saved = await taiVe(await buildPdf(pages), `${name}.pdf`)
    // What was changed while the person chose the place is not in the file.
    if (whole && saved && editor.trang === pages && editor.lich.at(-1) === state) editor.chuaLuu = false
  } catch (error) {
    console.error(error)
    showToast(`Không lưu được PDF: ${reasonOf(error)}`, 'error')
  }
  drawEditor()
}

/** On the page in view, in the middle of what is seen of it. */
export async function chenAnh(file: Blob) {
  if (!editor.trang.length) return showToast('Mở file PDF trước đã', 'warning')
  const clear = await ask({
    title: 'Bỏ nền trắng của ảnh?',
    text: '(nên chọn OK với ảnh chụp chữ ký / con dấu trên giấy trắng)',
    yes: 'OK',
    no: 'Giữ nguyên ảnh',
  })
  const { src, rong, cao } = await toPng(file, clear ? clearPaper : undefined)
  const k = editor.xem
  const page = editor.trang[k]
  if (!page) return
  const { width, height } = displayedFrame(page)
  const w = Math.min(160, 0.4 * width)
  const h = (w * cao) / rong
  const view = editor.nen!.querySelector('.pdf-xem')!.getBoundingClientRect()
  const layer = editor.nen!.querySelector(`[data-lop="${k}"]`)!.getBoundingClientRect()
  const middle = ((view.top + view.bottom) / 2 - layer.top) / editor.zoom
  keepForUndo()
  page.chu.push({
    loai: 'anh',
    x: (width - w) / 2,
    y: Math.max(10, Math.min(middle - h / 2, height - 10 - h)),
    w,
    h,
    src,
  })
  editor.cong = 'chon'
  editor.chonCt = { k, i: page.chu.length - 1 }
  drawEditor()
  showToast('Kéo ảnh tới chỗ cần đặt, kéo ô xanh ở góc để đổi cỡ', 'info')
}

function xoay(clockwise: boolean) {
  const pages = affectedPages()
  if (!pages.length) return
  keepForUndo()
  for (const page of pages) {
    const { width, height } = displayedFrame(page)
    xoayChuThich(page, clockwise, width, height)
    page.xoay = (page.xoay + (clockwise ? 90 : 270)) % 360
  }
  drawEditor()
  scrollToPage(editor.trang.indexOf(pages[0]!))
}

function phong(by: number) {
  const { xem } = editor
  editor.zoom = Math.round(Math.min(3, Math.max(0.5, editor.zoom + by)) * 100) / 100
  drawEditor()
  setTimeout(() => scrollToPage(xem), 50)
}

const commands = {
  async mo() {
    const files = await chooseFiles('.pdf,application/pdf,image/*', { multiple: true })
    if (files.length) await moFile(files)
  },
  undo() {
    undo()
    drawEditor()
  },
  redo() {
    redo()
    drawEditor()
  },
  luu: () => luu(),
  async anh() {
    if (!editor.trang.length) return showToast('Mở file PDF trước đã', 'warning')
    const [file] = await chooseFiles('image/*')
    if (file) await chenAnh(file)
  },
  dam: () => suaChuDangChon({ dam: !editor.dam }),
  xoayT: () => xoay(false),
  xoayP: () => xoay(true),
  nhan() {
    const pages = affectedPages()
    if (!pages.length) return
    keepForUndo()
    editor.trang = editor.trang.flatMap((page) =>
      pages.includes(page) ? [page, { ...copyPage(page), id: idMoi(), chon: false }] : [page],
    )
    editor.chonCt = null
    drawEditor()
  },
  async trang() {
    const nguon = await trangTrang()
    keepForUndo()
    const at = editor.trang.length ? editor.xem + 1 : 0
    editor.trang.splice(at, 0, { id: idMoi(), nguon, so: 0, xoay: 0, chu: [], chon: false })
    editor.chonCt = null
    drawEditor()
    scrollToPage(at)
  },
  xoaTr() {
    const pages = affectedPages()
    if (!pages.length) return
    if (pages.length === editor.trang.length)
      return showToast('Không xoá hết mọi trang — dùng ✕ đóng nếu muốn bỏ file', 'warning')
    keepForUndo()
    editor.trang = editor.trang.filter((page) => !pages.includes(page))
    editor.xem = Math.min(editor.xem, editor.trang.length - 1)
    editor.chonCt = null
    drawEditor()
    showToast(`Đã xoá ${pages.length} trang (↶ để hoàn tác)`, 'info')
  },
  async tach() {
    const pages = editor.trang.filter(({ chon }) => chon)
    if (!pages.length) return showToast('Tích ô ở các trang cần tách (cột trái) trước', 'warning')
    await luu(pages, `${editor.tenRa}-tach-${pages.length}-trang`)
  },
  nho: () => phong(-0.25),
  to: () => phong(0.25),
  dong: closeEditor,
}

export async function runCommand(key: string) {
  try {
    await commands[key as keyof typeof commands]?.()
  } catch (error) {
    console.error(error)
    showToast(reasonOf(error), 'error')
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
  for (const one of editor.nen?.querySelectorAll('.pdf-truoc, .pdf-sau') ?? [])
    one.classList.remove('pdf-truoc', 'pdf-sau')
}

export function reorderPages(from: number, at: number) {
  if (at === from || at === from + 1) return
  keepForUndo()
  const [page] = editor.trang.splice(from, 1)
  editor.trang.splice(at > from ? at - 1 : at, 0, page!)
  editor.chonCt = null
  drawEditor()
}

function listen(nen: HTMLElement) {
  document.addEventListener('keydown', phimTat, true)
  nen.addEventListener('pointerdown', onPointerDown)
  nen.addEventListener('dblclick', onDoubleClick)
  addEventListener('pointermove', onPointerMove)
  addEventListener('pointerup', onPointerUp)
  addEventListener('pointercancel', onPointerUp)
  nen.addEventListener('scroll', findPageInView, { capture: true, passive: true })
  nen.addEventListener('click', ({ target }) => {
    const element = target as HTMLElement
    const { lenh: key, cong, mau } = element.closest<HTMLElement>('[data-lenh], [data-cong], [data-mau]')?.dataset ?? {}
    if (key) return void runCommand(key)
    if (mau) return suaChuDangChon({ mau })
    if (cong) {
      editor.cong = cong as Tool
      return drawEditor()
    }
    const thumb = element.closest<HTMLElement>('[data-nho]')
    if (thumb && !element.closest('label')) scrollToPage(Number(thumb.dataset.nho))
  })
  nen.addEventListener('change', ({ target }) => {
    const field = target as HTMLInputElement | HTMLSelectElement
    const { dat, chon } = field.dataset
    if (dat) suaChuDangChon({ [dat]: Number(field.value) })
    if (chon) {
      editor.trang[Number(chon)]!.chon = (field as HTMLInputElement).checked
      drawEditor()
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
      if (place) reorderPages(keo, place.at)
      else if (keo < 0 && files.length) void moFile(files)
    })
}

export function phimTat(event: KeyboardEvent) {
  const { target } = event
  const typed = isTyping() || (target instanceof HTMLElement && target.matches('input, select, textarea'))
  if (typed || document.querySelector('#dialogs .modal')) return
  const key = event.key.toLowerCase()
  const command = event.ctrlKey || event.metaKey
  const run = (name: keyof typeof commands) => {
    event.preventDefault()
    event.stopPropagation()
    void runCommand(name)
  }
  if (command && key === 'z') run(event.shiftKey ? 'redo' : 'undo')
  else if (command && key === 'y') run('redo')
  else if (command && key === 's') run('luu')
  else if (key === 'escape') {
    if (!editor.chonCt) return run('dong')
    editor.chonCt = null
    drawEditor()
  } else if ((key === 'delete' || key === 'backspace') && selectedAnnotation()) {
    event.preventDefault()
    keepForUndo()
    editor.trang[editor.chonCt!.k]!.chu.splice(editor.chonCt!.i, 1)
    editor.chonCt = null
    drawEditor()
  }
}
