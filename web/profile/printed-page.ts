// What the printed page is beside what stands in it: lying sheets for tables of many columns, no empty forms, and at the foot
// what was printed, when and by whom. Nobody prints in the first second, so pages begin without it.
import { showDayTime, thisMoment } from '#utils/dates'
import { me } from '#utils/me'
import { onPaper } from '#components/print/paper'

/** Columns that an upright sheet holds in letters that can be read, and a lying one in the usual ones. */
const [UPRIGHT, LYING] = [9, 16]
/** Tabs behind keep their layout. */
const isSeen = (part: HTMLElement) => !part.closest('[hidden]') && part.offsetWidth > 0
const columnsOf = (table: HTMLTableElement) =>
  isSeen(table)
    ? Math.max(
        ...[...table.rows].slice(0, 3).map(({ cells }) => [...cells].reduce((sum, { colSpan }) => sum + colSpan, 0)),
      )
    : 0

function lay() {
  const most = Math.max(
    0,
    ...[...document.querySelectorAll<HTMLTableElement>('#page :is(.k-table, .k-sheet)')].map(columnsOf),
  )
  // By its whole name: the build keeps only the rules of attributes that it finds written so.
  if (onPaper.matches && most > UPRIGHT) document.body.setAttribute('data-lying', most > LYING ? 'dense' : '')
  else document.body.removeAttribute('data-lying')
}

/** Bars and tabs are not on paper, so the chosen ones are named there. Forms have a head of their own. */
function sayWhat() {
  const seen = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)].filter(isSeen)
  const names = seen('#page .nav-link.active').map(({ innerText }) => innerText)
  const parts = [document.title, ...names, `in lúc ${showDayTime(thisMoment())}`, me.name]
  const plain = parts.map((part) =>
    part
      .replace(/[\p{Extended_Pictographic}\uFE0F]/gu, '')
      .replace(/\s+/g, ' ')
      .trim(),
  )
  const text = seen('.k-paper, #bbSheet').length ? 'none' : JSON.stringify(plain.filter(Boolean).join(' · '))
  document.documentElement.style.setProperty('--k-foot', text)
}

/** What stands there without anybody's doing. */
const given = new Set(['time', 'hidden', 'file', 'radio'])
const isTyped = (field: HTMLInputElement) =>
  field.type === 'checkbox'
    ? field.checked
    : !given.has(field.type) && !field.closest('.k-date') && !!field.value.trim()

/** A form above its list (`data-entry-form`) is paper only with something in it: its empty boxes took sheets before the list. */
function leaveOutEmpty() {
  for (const form of document.querySelectorAll('#page [data-entry-form]')) {
    const fields = [...form.querySelectorAll<HTMLInputElement>('input, textarea')]
    form.classList.toggle('no-print', !fields.some(isTyped))
  }
}

// Behind the view's own turn: its lists stand whole by now.
globalThis.addEventListener?.('beforeprint', () => {
  lay()
  leaveOutEmpty()
  sayWhat()
})
globalThis.addEventListener?.('afterprint', lay)
