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

// The layer calls the drawing through `around`; until this line has run its redraw does nothing.
around.redraw = drawEditor
askBeforeLeaving(() => editor.unsaved)

/** Of the open editor: the phone's Back, and where the keyboard was before. */
let release = () => {}
let opener: Element | null = null

/**
 * One editor at a time: a set editor.overlay means that it is open. After waiting for the
 * libraries the local overlay is compared with it, because the person may have closed the window,
 * or opened another, meanwhile.
 */
export async function moSuaPdf(files: readonly File[] = []) {
  if (editor.overlay) return
  const overlay = document.createElement('div')
  overlay.className = 'pdf-sua'
  overlay.setAttribute('role', 'dialog')
  overlay.setAttribute('aria-label', 'Sửa PDF')
  Object.assign(editor, { overlay, tool: 'select', isBold: false, pageInView: 0 })
  opener = document.activeElement
  document.body.append(overlay)
  release = onBack(closeEditor)
  document.documentElement.style.overflow = 'hidden'
  listen(overlay)
  drawEditor('Đang tải công cụ PDF…')
  overlay.querySelector('button')?.focus()
  try {
    await taiThuVien()
  } catch (error) {
    console.error(error)
    if (editor.overlay === overlay) drawEditor(`⚠ ${(error as Error).message} — bấm ✕ để đóng`)
    return
  }
  if (editor.overlay !== overlay) return
  drawEditor()
  if (files.length) await openFiles(files)
}

async function openFiles(files: readonly File[]) {
  drawEditor('Đang mở file…')
  await themFile(files)
  drawEditor()
}

export async function closeEditor() {
  const overlay = editor.overlay
  if (!overlay) return
  const sure =
    !editor.unsaved ||
    (await ask({
      title: 'Đóng công cụ Sửa PDF?',
      text: 'Thay đổi chưa lưu sẽ mất.',
      yes: 'Đóng, bỏ thay đổi',
      no: 'Ở lại',
      danger: true,
    }))
  // While the question stood, another call may have closed the editor.
  if (editor.overlay !== overlay) return
  if (!sure) return drawEditor()
  release()
  // The listeners on the overlay go with it, those on the document and the window do not. The
  // `true` has to match the one in listen, or the key listener would stay.
  document.removeEventListener('keydown', phimTat, true)
  removeEventListener('pointermove', onPointerMove)
  removeEventListener('pointerup', onPointerUp)
  removeEventListener('pointercancel', onPointerUp)
  stopWatching()
  forgetPictures()
  // Before the state is reset below, since that empties the list of sources.
  for (const { document } of editor.sources) void document.destroy()
  overlay.remove()
  document.documentElement.style.overflow = ''
  lockPage(false)
  if (opener instanceof HTMLElement) opener.focus()
  Object.assign(editor, {
    overlay: null,
    sources: [],
    pages: [],
    selected: null,
    undoSteps: [],
    redoSteps: [],
    fileName: 'tai-lieu',
    unsaved: false,
  })
}

// ---- commands

async function save(pages: readonly EditedPage[] = editor.pages, name = `${editor.fileName}-da-sua`) {
  if (!pages.length) return
  // Compared as an array, not by content: split hands over a filtered copy, so even with every
  // page ticked it leaves `unsaved` as it is.
  const whole = pages === editor.pages
  // The last undo step marks the state being saved; an edit meanwhile puts another at the end, and
  // `unsaved` stays true.
  const state = editor.undoSteps.at(-1)
  drawEditor('Đang tạo file PDF…')
  try {
    const saved = await taiVe(await buildPdf(pages), `${name}.pdf`)
    // What was changed while the person chose the place is not in the file.
    if (whole && saved && editor.pages === pages && editor.undoSteps.at(-1) === state) editor.unsaved = false
  } catch (error) {
    console.error(error)
    showToast(`Không lưu được PDF: ${reasonOf(error)}`, 'error')
  }
  drawEditor()
}

/** On the page in view, in the middle of what is seen of it. */
export async function chenAnh(file: Blob) {
  if (!editor.pages.length) return showToast('Mở file PDF trước đã', 'warning')
  const clear = await ask({
    title: 'Bỏ nền trắng của ảnh?',
    text: '(nên chọn OK với ảnh chụp chữ ký / con dấu trên giấy trắng)',
    yes: 'OK',
    no: 'Giữ nguyên ảnh',
  })
  const image = await toPng(file, clear ? clearPaper : undefined)
  // Read after the question and the decoding, during which the page in view may have changed.
  const k = editor.pageInView
  const page = editor.pages[k]
  if (!page) return
  const { width, height } = displayedFrame(page)
  // At most 160 points: a page 595 wide gives 160, one 300 wide gives 120. The height follows from
  // the picture's proportions.
  const w = Math.min(160, 0.4 * width)
  const h = (w * image.height) / image.width
  const view = editor.overlay!.querySelector('.pdf-xem')!.getBoundingClientRect()
  const layer = editor.overlay!.querySelector(`[data-lop="${k}"]`)!.getBoundingClientRect()
  // From screen pixels to page points: a view from 100 to 700 and a layer top at -200 give, at
  // zoom 2, (400 + 200) / 2 = 300.
  const middle = ((view.top + view.bottom) / 2 - layer.top) / editor.zoom
  keepForUndo()
  // The y keeps 10 points to the lower and the upper edge; for a picture too tall for both the
  // upper one wins, as Math.max comes last.
  page.annotations.push({
    kind: 'picture',
    x: (width - w) / 2,
    y: Math.max(10, Math.min(middle - h / 2, height - 10 - h)),
    w,
    h,
    src: image.src,
  })
  editor.tool = 'select'
  editor.selected = { page: k, at: page.annotations.length - 1 }
  drawEditor()
  showToast('Kéo ảnh tới chỗ cần đặt, kéo ô xanh ở góc để đổi cỡ', 'info')
}

function turn(clockwise: boolean) {
  const pages = affectedPages()
  if (!pages.length) return
  keepForUndo()
  for (const page of pages) {
    // The frame has to be read before `rotation` changes: the annotations are turned by the
    // measures from before.
    const { width, height } = displayedFrame(page)
    xoayChuThich(page, clockwise, width, height)
    // Adding 270 instead of taking 90 away avoids negative values: 0 turned left is 270.
    page.rotation = (page.rotation + (clockwise ? 90 : 270)) % 360
  }
  drawEditor()
  scrollToPage(editor.pages.indexOf(pages[0]!))
}

function zoom(by: number) {
  // Noted before the redraw, as new page heights can bring another page into view.
  const { pageInView } = editor
  editor.zoom = Math.round(Math.min(3, Math.max(0.5, editor.zoom + by)) * 100) / 100
  drawEditor()
  setTimeout(() => scrollToPage(pageInView), 50)
}

/**
 * The keys are what `data-lenh` on an element and phimTat name. A method that waits has to hand
 * back its promise, or runCommand would not hear of its failure.
 */
const commands = {
  async open() {
    const files = await chooseFiles('.pdf,application/pdf,image/*', { multiple: true })
    if (files.length) await openFiles(files)
  },
  undo() {
    undo()
    drawEditor()
  },
  redo() {
    redo()
    drawEditor()
  },
  save: () => save(),
  async picture() {
    if (!editor.pages.length) return showToast('Mở file PDF trước đã', 'warning')
    const [file] = await chooseFiles('image/*')
    if (file) await chenAnh(file)
  },
  bold: () => suaChuDangChon({ isBold: !editor.isBold }),
  turnLeft: () => turn(false),
  turnRight: () => turn(true),
  duplicate() {
    const pages = affectedPages()
    if (!pages.length) return
    keepForUndo()
    // The copy stands right behind its page, and a new id tells the two apart.
    editor.pages = editor.pages.flatMap((page) =>
      pages.includes(page) ? [page, { ...copyPage(page), id: idMoi(), isTicked: false }] : [page],
    )
    // The selection is a page index and a place in its list; after the pages shift it could point
    // at something else.
    editor.selected = null
    drawEditor()
  },
  async blankPage() {
    // Fetched first, so a failure leaves neither an undo step nor a change.
    const source = await trangTrang()
    keepForUndo()
    const at = editor.pages.length ? editor.pageInView + 1 : 0
    editor.pages.splice(at, 0, { id: idMoi(), source, pageOfSource: 0, rotation: 0, annotations: [], isTicked: false })
    editor.selected = null
    drawEditor()
    scrollToPage(at)
  },
  deletePages() {
    const pages = affectedPages()
    if (!pages.length) return
    if (pages.length === editor.pages.length)
      return showToast('Không xoá hết mọi trang — dùng ✕ đóng nếu muốn bỏ file', 'warning')
    keepForUndo()
    editor.pages = editor.pages.filter((page) => !pages.includes(page))
    // Five pages with the last in view, index 4, less two leave index 2.
    editor.pageInView = Math.min(editor.pageInView, editor.pages.length - 1)
    editor.selected = null
    drawEditor()
    showToast(`Đã xoá ${pages.length} trang (↶ để hoàn tác)`, 'info')
  },
  async split() {
    const pages = editor.pages.filter(({ isTicked }) => isTicked)
    if (!pages.length) return showToast('Tích ô ở các trang cần tách (cột trái) trước', 'warning')
    await save(pages, `${editor.fileName}-tach-${pages.length}-trang`)
  },
  zoomOut: () => zoom(-0.25),
  zoomIn: () => zoom(0.25),
  close: closeEditor,
}

export async function runCommand(key: string) {
  try {
    // Awaited inside the try, so a rejected promise is reported too. A key without a command does
    // nothing.
    await commands[key as keyof typeof commands]?.()
  } catch (error) {
    console.error(error)
    showToast(reasonOf(error), 'error')
  }
}

// ---- what the person does

/** The thumbnail that is being dragged. */
let dragged = -1

/** Behind the target when the pointer is below its middle. */
function dropPlace(event: DragEvent) {
  const target = (event.target as HTMLElement).closest<HTMLElement>('[data-nho]')
  if (!target) return undefined
  const { top, height } = target.getBoundingClientRect()
  const after = event.clientY > top + height / 2
  // A gap between thumbnails, counted from 0: the lower half of thumbnail 2 gives 3.
  return { target, after, at: Number(target.dataset.nho) + Number(after) }
}
function clearMarks() {
  for (const one of editor.overlay?.querySelectorAll('.pdf-truoc, .pdf-sau') ?? [])
    one.classList.remove('pdf-truoc', 'pdf-sau')
}

/**
 * `at` is a gap counted before the page is taken out, so the two gaps around the page itself
 * change nothing. With three pages, moving 0 to gap 3 inserts it at 2, the end of the two that
 * remain.
 */
export function reorderPages(from: number, at: number) {
  if (at === from || at === from + 1) return
  keepForUndo()
  const [page] = editor.pages.splice(from, 1)
  editor.pages.splice(at > from ? at - 1 : at, 0, page!)
  editor.selected = null
  drawEditor()
}

function listen(overlay: HTMLElement) {
  document.addEventListener('keydown', phimTat, true)
  overlay.addEventListener('pointerdown', onPointerDown)
  overlay.addEventListener('dblclick', onDoubleClick)
  addEventListener('pointermove', onPointerMove)
  addEventListener('pointerup', onPointerUp)
  addEventListener('pointercancel', onPointerUp)
  // Scroll events of elements do not bubble; capturing catches those from inside the overlay.
  overlay.addEventListener('scroll', findPageInView, { capture: true, passive: true })
  overlay.addEventListener('click', ({ target }) => {
    const element = target as HTMLElement
    const {
      lenh: key,
      cong,
      mau: colour,
    } = element.closest<HTMLElement>('[data-lenh], [data-cong], [data-mau]')?.dataset ?? {}
    if (key) return void runCommand(key)
    if (colour) return suaChuDangChon({ colour })
    if (cong) {
      editor.tool = cong as Tool
      return drawEditor()
    }
    const thumb = element.closest<HTMLElement>('[data-nho]')
    // A click on a thumbnail's label does not scroll to the page.
    if (thumb && !element.closest('label')) scrollToPage(Number(thumb.dataset.nho))
  })
  overlay.addEventListener('change', ({ target }) => {
    const field = target as HTMLInputElement | HTMLSelectElement
    const { dat, chon } = field.dataset
    if (dat) suaChuDangChon({ [dat]: Number(field.value) })
    // A string, so the first page's '0' counts as true here.
    if (chon) {
      editor.pages[Number(chon)]!.isTicked = (field as HTMLInputElement).checked
      drawEditor()
    }
  })
  overlay.addEventListener('dragstart', (event) => {
    dragged = Number((event.target as HTMLElement).closest<HTMLElement>('[data-nho]')?.dataset.nho ?? -1)
    if (dragged >= 0) event.dataTransfer?.setData('text/plain', String(dragged + 1)) // some browsers drag nothing without it
  })
  overlay.addEventListener('dragend', () => {
    dragged = -1
    clearMarks()
  })
  // Files belong to the editor alone: the page behind it hears nothing of them.
  for (const kind of ['dragover', 'dragleave', 'drop'] as const)
    overlay.addEventListener(kind, (event) => {
      // Without this the browser would refuse the drop, or open the file itself.
      event.preventDefault()
      event.stopPropagation()
      clearMarks()
      // A thumbnail dropped beside the others has no place and changes nothing; it is not taken
      // for files either.
      const place = dragged >= 0 ? dropPlace(event) : undefined
      if (kind === 'dragover') place?.target.classList.add(place.after ? 'pdf-sau' : 'pdf-truoc')
      if (kind !== 'drop') return
      const files = [...(event.dataTransfer?.files ?? [])]
      if (place) reorderPages(dragged, place.at)
      else if (dragged < 0 && files.length) void openFiles(files)
    })
}

export function phimTat(event: KeyboardEvent) {
  const { target } = event
  const typed = isTyping() || (target instanceof HTMLElement && target.matches('input, select, textarea'))
  // Keys belong to a field or an open dialog first.
  if (typed || document.querySelector('#dialogs .modal')) return
  const key = event.key.toLowerCase()
  const command = event.ctrlKey || event.metaKey
  // Stops the browser's own undo or save and keeps the key from listeners further down.
  const run = (name: keyof typeof commands) => {
    event.preventDefault()
    event.stopPropagation()
    void runCommand(name)
  }
  if (command && key === 'z') run(event.shiftKey ? 'redo' : 'undo')
  else if (command && key === 'y') run('redo')
  else if (command && key === 's') run('save')
  else if (key === 'escape') {
    // The first Escape drops the selection, the next one closes.
    if (!editor.selected) return run('close')
    editor.selected = null
    drawEditor()
  } else if ((key === 'delete' || key === 'backspace') && selectedAnnotation()) {
    event.preventDefault()
    keepForUndo()
    editor.pages[editor.selected!.page]!.annotations.splice(editor.selected!.at, 1)
    editor.selected = null
    drawEditor()
  }
}
