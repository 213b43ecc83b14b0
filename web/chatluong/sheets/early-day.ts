// A day's test sheets in front of the sample book, which a phone reads for seconds: they stand on the samples of that day
// alone, and people type. The book comes behind them; nothing that was typed changes.
import { redraw } from '#components/screens'
import { afterFrame } from '#utils/page/idle'
import { today } from '#utils/dates'
import type { LabSample } from '#records/laboratory-samples'
import type { LabList } from '#chatluong/frame/lists'
import { settingsLoaded } from '#chatluong/settings-loaded'
import { latexOn, samplesOn } from '#chatluong/samples/day-first'
import { type DateKind, samplesOf } from '#chatluong/sheets/core/gathering'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import type { SheetDay } from './sheet-day'
import { sampleBooks, samplesFor, type SampleOf, setEarlySamples } from './sheets'

/** What people have chosen above the sheets. */
interface Choice {
  by: DateKind
  date: string
}

const books: Partial<Record<SheetKind, Promise<unknown>>> = {}
/** What needs more than the day in front waits for this. */
export const bookThere = (kind: SheetKind) => books[kind]
const follows = new Set<SheetKind>()
export const bookFollows = (kind: SheetKind) => follows.has(kind)

const askFor: { [Kind in SheetKind]: (day: string) => Promise<SampleOf[Kind][]> } = { SVR: samplesOn, LATEX: latexOn }
/** Can the day stand on its own samples? `isSaid`: what the rows of a sample need, it says itself. */
export async function standsEarly<Kind extends SheetKind>(
  kind: Kind,
  choice: Choice,
  isSaid: (sample: SampleOf[Kind]) => boolean = () => true,
) {
  const book = sampleBooks[kind]
  const date = choice.date || today()
  if (book.fresh || choice.by !== 'prepDate') return false
  const [found] = await Promise.all([askFor[kind](date).catch(() => []), settingsLoaded()])
  const own = samplesOf(kind, found, 'prepDate', date)
  if (!own.length || book.fresh || date !== (choice.date || today()) || !own.every(isSaid)) return false
  setEarlySamples(kind, found)
  return true
}

/** Where the book could not be read, the device's copy has the other days; without one the day is all that is known. */
async function standOnBook(kind: SheetKind) {
  const book: LabList<LabSample> = sampleBooks[kind]
  if (!book.fresh) await book.showCopy()
  if (!book.fresh) {
    if (!book.rows.length) return
    const ofDay = samplesFor(kind)
    const ids = new Set(ofDay.map(({ id }) => id))
    book.fill([...ofDay, ...book.rows.filter(({ id }) => !ids.has(id))])
  }
  setEarlySamples(kind)
}

/** Reads the book once the day stands there. `then`: the sheets by what the book says. */
export function followBook(kind: SheetKind, read: () => Promise<unknown>, then: () => unknown) {
  follows.add(kind)
  return (books[kind] = new Promise<void>((done) => afterFrame(done)).then(read).then(async () => {
    await standOnBook(kind)
    await then()
    follows.delete(kind)
    redraw()
  }))
}

/** Another day is chosen than the sheets show. */
const isOther = ({ by, date }: Choice, day: SheetDay) => !!day.date && (date !== day.date || by !== day.by)
/** Nobody knows yet what belongs to the chosen day. */
export const isAwaited = (choice: Choice, day: SheetDay) =>
  day.loading || (bookFollows(day.kind) && isOther(choice, day))

/** The chosen day as the server has it now. Which lots belong to another one, only the book says. */
export async function openChosen(choice: Choice, day: SheetDay) {
  if (bookFollows(day.kind) && isOther(choice, day)) {
    redraw()
    await bookThere(day.kind)
  }
  await day.open(choice.by, choice.date)
}
