// `Skeleton`: grey shapes that stand for a table, a form, a calendar or a text while it loads.

const STYLE_ID = 'skeleton-styles'
/**
 * The reduced-motion rule has to stay last: it is no more specific than `.skeleton-pulse` and
 * `.skeleton-wave`, so it switches their animation off only because it comes after them.
 */
const STYLES = `
.skeleton { display: block; border-radius: 4px; background: var(--bs-secondary-bg, #e5e7eb); animation: skeleton-shimmer 1.5s linear infinite;
  background-image: linear-gradient(90deg, transparent, rgb(255 255 255 / 50%), transparent); background-size: 200% 100%; }
.skeleton-pulse { background-image: none; animation: skeleton-pulse 1.5s ease-in-out infinite; }
.skeleton-wave { animation: skeleton-shimmer 2.5s ease-in-out infinite alternate; }
.skeleton-text { height: 14px; margin: 4px 0; }
.skeleton-input { height: 38px; }
.skeleton-button { height: 36px; }
.skeleton-table { width: 100%; }
.skeleton-table :is(th, td) { padding: 8px; }
.skeleton-form-group { margin-bottom: 16px; }
.skeleton-form-actions { display: flex; gap: 8px; }
.skeleton-calendar-header { display: flex; justify-content: space-between; align-items: center; margin-bottom: 12px; }
.skeleton-calendar-weekdays, .skeleton-calendar-days { display: grid; grid-template-columns: repeat(7, 1fr); justify-items: center; }
.skeleton-calendar-day { padding: 8px; }
@keyframes skeleton-shimmer { from { background-position: 200% 0; } to { background-position: -200% 0; } }
@keyframes skeleton-pulse { 50% { opacity: 0.4; } }
@media (prefers-reduced-motion: reduce) { .skeleton { animation: none; } }
`

const times = (count: number, part: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => part(at)).join('')
/**
 * The inline `style` wins over the class rules, which is how one caller can change the height or
 * margin of a shape without a class of its own.
 */
const block = (shape: string, style = '') => `<div class="skeleton skeleton-${shape}" style="${style}"></div>`
const text = (width: string, style = '') => block('text', `width: ${width}; ${style}`)
const button = (width: number, style = '') => block('button', `width: ${width}px; ${style}`)
const square = () => button(32, 'height: 32px')

/**
 * The arguments are loose because their meaning depends on the template: `table` takes rows and
 * columns, `tableRow` and `form` take one number, `calendar` takes nothing.
 */
type Template = (lines?: any, widths?: any) => string

const tableRow = (columns = 5) => `<tr>${times(columns, () => `<td>${text('90%')}</td>`)}</tr>`

/** Each reads `lines` and `widths` in its own way. */
const TEMPLATES: Record<string, Template> = {
  table: (rows = 5, columns = 5) =>
    `<table class="skeleton-table"><thead><tr>${times(columns, () => `<th>${text('70%')}</th>`)}</tr></thead>` +
    `<tbody>${times(rows, () => tableRow(columns))}</tbody></table>`,
  tableRow,
  form: (fields = 4) =>
    times(
      fields,
      () =>
        `<div class="skeleton-form-group">${text('30%', 'height: 14px; margin-bottom: 8px')}${block('input')}</div>`,
    ) + `<div class="skeleton-form-actions">${button(100)}${button(80)}</div>`,
  // 35 day cells fill five rows of the seven-column grid, whatever the month.
  calendar: () =>
    `<div class="skeleton-calendar"><div class="skeleton-calendar-header">${square()}${text('150px', 'height: 20px')}${square()}</div>` +
    `<div class="skeleton-calendar-weekdays">${times(7, () => text('30px', 'height: 14px'))}</div>` +
    `<div class="skeleton-calendar-days">${times(
      35,
      () => `<div class="skeleton-calendar-day">${text('24px', 'height: 24px; margin: 0; border-radius: 50%')}</div>`,
    )}</div></div>`,
  /** The last line is shorter, as at the end of a paragraph. */
  text: (lines = 3, widths: readonly string[] = []) =>
    times(lines, (at) => text(widths[at] ?? (lines > 1 && at === lines - 1 ? '60%' : '100%'))),
}

interface Options {
  variant?: 'shimmer' | 'pulse' | 'wave'
  /**
   * Copies of the markup inside the one wrapper; zero or less still gives one.
   */
  count?: number
  wrapper?: string
  wrapperClass?: string
  lines?: number
  /**
   * For `text` a list of CSS widths by line, for `table` the number of columns. Three lines with
   * `['80%']` come out as 80%, 100% and 60%: a line without a width of its own takes the default.
   */
  widths?: unknown
}
/**
 * A string is first looked up as a template name; one that is no name is used as markup itself. A
 * function gets the whole options and returns markup.
 */
type TemplateChoice = string | ((options: Options) => string)
type Place = string | Element | null

const find = (place: Place) => (typeof place === 'string' ? document.querySelector(place) : place) as HTMLElement | null

function create(template: TemplateChoice, options: Options = {}): HTMLElement {
  const { variant = 'shimmer', count = 1, wrapper = 'div', wrapperClass, lines, widths } = options
  // The id keeps the style sheet to one per document, however many placeholders are made.
  if (!document.getElementById(STYLE_ID)) {
    const style = document.createElement('style')
    style.id = STYLE_ID
    style.textContent = STYLES
    document.head.append(style)
  }
  const markup =
    typeof template === 'function'
      ? template(options)
      : Object.hasOwn(TEMPLATES, template)
        ? TEMPLATES[template]!(lines, widths)
        : template
  const element = document.createElement(wrapper)
  if (wrapperClass) element.className = wrapperClass
  // The wrapper decides what the HTML parser accepts: a bare `<tr>` from `tableRow` is dropped
  // inside a `div`, so it needs a wrapper such as `tbody`.
  element.innerHTML = markup.repeat(Math.max(1, count))
  // Shimmer is the look of the base class, so only the other variants need a class added to each
  // shape.
  if (variant !== 'shimmer')
    for (const shape of element.querySelectorAll('.skeleton')) shape.classList.add(`skeleton-${variant}`)
  return element
}

function show(place: Place, template: TemplateChoice = 'text', options: Options = {}): HTMLElement | null {
  const target = find(place)
  if (!target) return null
  // Must come before the content is read: a running fade puts its new content in place and clears
  // the marks, so that content is what gets saved as the original.
  endFading(target)
  // Shown twice: what stood there before the first one is what comes back.
  if (target.dataset.skeletonActive !== 'true') target.dataset.originalContent = target.innerHTML
  target.dataset.skeletonActive = 'true'
  const placeholder = create(template, options)
  target.replaceChildren(placeholder)
  return placeholder
}

/** Ends a fade at once: what comes to a place later must not be replaced by what still fades into it. */
const fading = new WeakMap<HTMLElement, () => void>()
/**
 * Does nothing when no fade is running in that place.
 */
const endFading = (target: HTMLElement) => fading.get(target)?.()

/**
 * Without these marks `hide` leaves the place alone, and the next `show` saves its content afresh.
 */
function forget(target: HTMLElement) {
  delete target.dataset.originalContent
  delete target.dataset.skeletonActive
}

/** Markup is taken as it is: whoever builds it escapes what people typed. */
function hide(place: Place, content?: string) {
  const target = find(place)
  if (target) endFading(target)
  // Also the way out after a fade was just ended: its new content is in place and the mark is
  // gone, so it is not overwritten.
  if (target?.dataset.skeletonActive !== 'true') return
  // An empty string as `content` empties the place; only a missing one brings the saved markup
  // back, parsed into new nodes.
  target.innerHTML = content ?? target.dataset.originalContent ?? ''
  forget(target)
}

/**
 * `string & {}` allows any string while editors still suggest the two names. Whatever is not
 * 'none' fades.
 */
type Animation = 'fade' | 'none' | (string & {})

function replace(
  place: Place,
  content: string | Element,
  { animation = 'fade', duration = 300 }: { animation?: Animation; duration?: number } = {},
) {
  const target = find(place)
  if (!target) return
  const put = () => {
    if (typeof content === 'string') target.innerHTML = content
    else target.replaceChildren(content)
  }
  endFading(target)
  if (animation === 'none') {
    put()
    forget(target)
    return
  }
  // Half the time goes to fading out and half to fading in: with 300 ms the content changes at 150
  // and the styles are cleared at 300.
  const half = duration / 2
  target.style.transition = `opacity ${half}ms ease`
  target.style.opacity = '0'
  let isThere = false
  const appear = () => {
    put()
    isThere = true
    target.style.opacity = '1'
    timer = setTimeout(end, half)
  }
  // Runs from the timer at the normal end, or early through `endFading`. Called at 100 of 300 ms,
  // it still puts the content in by `appear`; the timer which that starts is then cleared by the
  // second `clearTimeout`.
  const end = () => {
    clearTimeout(timer)
    if (!isThere) appear()
    clearTimeout(timer)
    fading.delete(target)
    target.style.transition = ''
    forget(target)
  }
  let timer = setTimeout(appear, half)
  fading.set(target, end)
}

async function wrap<Result>(
  place: Place,
  load: () => Promise<Result>,
  template: TemplateChoice = 'text',
  options: Options & { renderResult?: (result: Result) => string | Element; animation?: Animation } = {},
): Promise<Result> {
  // If the place is not found, nothing is shown, yet `load` still runs and its result is returned.
  show(place, template, options)
  try {
    const result = await load()
    // Inside the `try`, so an error thrown by `renderResult` also brings the old content back and
    // reaches the caller.
    if (options.renderResult) replace(place, options.renderResult(result), { animation: options.animation })
    else hide(place)
    return result
  } catch (error) {
    hide(place)
    throw error
  }
}

export const Skeleton = { TEMPLATES, create, show, hide, replace, wrap }
