// The number pad for test sheets on tablets and phones: the system's keyboard would hide half the sheet. It serves every
// number field of class `spreadsheet-input`. The sheet takes a value when the pad leaves the field, as with `change`.
import { render } from 'lit-html'
import { button } from '#components/button'

const keys = ['0', '1', '2', '3', '4', '5', '6', '7', '8', '9', '.', '⌫', 'C', '⇥ Tab', '↵ Enter']
const marked = '[data-np-ready]'

/** A sheet may draw its rows anew when it takes a value: a field is found again by its place. */
interface Place {
  body: HTMLTableSectionElement | null
  id: string
  row: number
  cell: number
}

let field: HTMLInputElement | undefined
let kind = 'number'
/** Nothing was typed yet since the field was entered: the first digit replaces what stands there. */
let fresh = false
let touchedOnce = false
/** The sheet is drawing, and the next field comes: what is typed meanwhile is for it. */
let waiting: string[] | undefined
const pad = document.createElement('div')
pad.className = 'numpad-overlay'
pad.setAttribute('role', 'group')
pad.setAttribute('aria-label', 'Bàn phím số')

const editable = (input: HTMLInputElement) => !input.readOnly && !input.disabled
const isNumber = (input: HTMLInputElement) =>
  (input.type === 'number' || input.inputMode === 'none') && input.getAttribute('tabindex') !== '-1'

function placeOf(input: HTMLInputElement): Place {
  const cell = input.closest<HTMLTableCellElement>('td, th')
  const row = input.closest('tr')
  const body = input.closest('tbody')
  return { body, id: body?.id ?? '', row: row?.sectionRowIndex ?? -1, cell: cell?.cellIndex ?? -1 }
}
const bodyOf = ({ body, id }: Place) =>
  body?.isConnected ? body : (id && (document.getElementById(id) as HTMLTableSectionElement | null)) || null
const inputsIn = (cell: Element | undefined) => [...(cell?.querySelectorAll('input') ?? [])].filter(editable)

const inPlace = (place: Place) => inputsIn(bodyOf(place)?.rows[place.row]?.cells[place.cell])[0]

function afterPlace(place: Place) {
  const rows = [...(bodyOf(place)?.rows ?? [])]
  return rows
    .flatMap((row, at) => [...row.cells].slice(at < place.row ? Infinity : at === place.row ? place.cell + 1 : 0))
    .flatMap(inputsIn)
    .find(isNumber)
}
function belowPlace(place: Place) {
  const rows = [...(bodyOf(place)?.rows ?? [])].slice(place.row + 1)
  return rows
    .flatMap((row) => inputsIn(row.cells[place.cell]))
    .find((input) => isNumber(input) || input.type === 'text')
}

function activate(input: HTMLInputElement) {
  field = input
  fresh = true
  touchedOnce = false
  waiting = undefined
  const { value } = input
  kind = input.type
  input.type = 'text'
  input.inputMode = 'none'
  input.value = value
  input.classList.add('numpad-field')
  input.focus({ preventScroll: true })
  input.select()
  pad.classList.add('active')
  requestAnimationFrame(() => {
    if (field !== input) return
    const height = pad.offsetHeight
    document.body.style.paddingBottom = `${height}px`
    const { top, bottom, left, right } = input.getBoundingClientRect()
    const isUnder = bottom > innerHeight - height - 10 || top < 60
    // A phone shows two columns of the sheet beside the one that stands still.
    const still = input.closest('tr')?.querySelector('.k-fix')?.getBoundingClientRect().right ?? 0
    const isBeside = right > innerWidth || left < still
    if (isUnder || isBeside)
      input.scrollIntoView({
        block: isUnder ? 'center' : 'nearest',
        inline: isBeside ? 'center' : 'nearest',
        behavior: 'smooth',
      })
  })
}

/** Gives the field back to the sheet, which takes its value. */
function commit() {
  const left = field
  field = undefined
  if (!left) return
  const { value } = left
  left.classList.remove('numpad-field')
  left.type = kind
  // From a real keyboard: such a field would take "12,5" for nothing.
  left.value = kind === 'number' ? value.replace(',', '.') : value
  left.dispatchEvent(new Event('change', { bubbles: true }))
}

function hide() {
  pad.classList.remove('active')
  document.body.style.paddingBottom = ''
}

export function commitAndClose() {
  const left = field
  commit()
  hide()
  left?.blur()
}

/** The sheet gets its time to draw; another touch meanwhile goes first. */
function goOn(find: () => HTMLInputElement | undefined, ms: number) {
  commit()
  const mine: string[] = (waiting = [])
  setTimeout(() => {
    if (waiting !== mine) return
    if (field) return
    const next = find()
    if (!next) {
      waiting = undefined
      return hide()
    }
    activate(next)
    while (mine.length) {
      press(mine.shift()!)
      waiting?.push(...mine.splice(0)) // another "⇥ Tab" was among them
    }
  }, ms)
}

export function showNumpad(input: HTMLInputElement) {
  if (field === input) {
    if (touchedOnce) fresh = false // touched again: for a correction
    touchedOnce = true
    return
  }
  if (!field) {
    activate(input)
    touchedOnce = true
    return
  }
  const place = placeOf(input)
  goOn(() => inPlace(place) ?? (input.isConnected && !place.body ? input : undefined), 100)
}

/** Below the last row: where the sheet leads who types down a column. */
function afterColumn(place: Place) {
  const isLed =
    inPlace(place)?.dispatchEvent(new CustomEvent('sheetend', { bubbles: true, cancelable: true })) === false
  return isLed ? (document.activeElement as HTMLInputElement) : undefined
}

function press(key: string) {
  if (!field) return void waiting?.push(key)
  const { value } = field
  if (key === '⇥ Tab' || key === '↵ Enter') {
    const place = placeOf(field)
    return goOn(() => (key === '⇥ Tab' ? afterPlace(place) : (belowPlace(place) ?? afterColumn(place))), 120)
  }
  const before = fresh ? '' : value
  if (key === '.' && /[.,]/.test(before)) return
  field.value = key === 'C' ? '' : key === '⌫' ? value.slice(0, -1) : before + key
  fresh = false
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

function touched({ target }: Event) {
  if (!(target instanceof Element) || pad.contains(target)) return
  const input = target.closest<HTMLInputElement>(marked)
  if (input && editable(input)) showNumpad(input)
  else if (pad.classList.contains('active')) commitAndClose()
}

let planned = 0
function mark() {
  planned = 0
  for (const input of document.querySelectorAll<HTMLInputElement>(
    'input.spreadsheet-input:is([type=number], [inputmode=decimal]):not([data-np-ready])',
  )) {
    input.inputMode = 'none'
    input.dataset.npReady = '1'
  }
}

/** For touch screens only. */
export function startNumpad() {
  document.body.classList.add('touch-device')
  render(
    keys.map((key) => button(key, () => press(key), { look: key.length > 1 ? 'btn fs-6' : 'btn' })),
    pad,
  )
  pad.addEventListener('pointerdown', (event) => event.preventDefault()) // the field keeps the focus
  document.body.append(pad)
  // Before the button that was pressed: it saves what was typed last, too.
  document.addEventListener('click', touched, true)
  new MutationObserver(() => (planned ||= requestAnimationFrame(mark))).observe(document.body, {
    childList: true,
    subtree: true,
  })
  mark()
}
