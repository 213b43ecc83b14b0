// The active standard and the grade tables: by them sheets are coloured and lots are judged.
import { redraw } from '#components/screens'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import type {
  GradeSpec,
  GradeTable,
  LatexSpec,
  LatexTable,
  Standard,
  StandardDocument,
} from '#records/laboratory-standards'
import { db, doc, onSnapshot } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import {
  DEFAULT_LATEX_SPECS,
  DEFAULT_SVR_SPECS,
  DEFAULT_TCVN_3769_SPECS,
  standardLabels,
  standardOf,
} from './core/standards-rules'
import { labSetting, readSettings, writeSettings } from '#chatluong/frame/setting'
import { thisMoment } from '#utils/dates'

const active = labSetting<string>('qualityActiveStandard', () => 'TCCS112')
const defaults: Record<Standard, GradeTable> = {
  TCCS112: DEFAULT_SVR_SPECS,
  TCVN3769: DEFAULT_TCVN_3769_SPECS,
}
/**
 * The default is copied so that changing a table in place can't reach the shared constants. The
 * keys also serve as the list of standards that `loadStandardSpecs` reads, so a standard added
 * here is loaded as well.
 */
const tables = {
  TCCS112: labSetting('standardSpecs_TCCS112', () => structuredCopy(defaults.TCCS112)),
  TCVN3769: labSetting('standardSpecs_TCVN3769', () => structuredCopy(defaults.TCVN3769)),
}
const latex = labSetting<LatexTable>('standardSpecs_latex', () => structuredCopy(DEFAULT_LATEX_SPECS))

/** `structuredClone` is younger than some of the laboratory's tablets. */
function structuredCopy<Value>(value: Value): Value {
  // Going through JSON drops fields that are `undefined` and turns dates into text, so this suits
  // only plain tables of numbers, strings and nulls.
  return JSON.parse(JSON.stringify(value)) as Value
}

/**
 * The setting holds any string; `standardOf` turns it into a known standard at each read, which
 * makes it fit as a key of `tables`.
 */
export const activeStandard = () => standardOf(active.value)
export const gradeTable = (standard = activeStandard()) => tables[standard].value

/**
 * A missing or unknown grade gives an empty object, so callers find no limits instead of failing
 * on `undefined`.
 */
export const getActiveSpecs = (grade: string | undefined, standard = activeStandard()): GradeSpec =>
  gradeTable(standard)[grade ?? ''] ?? {}
export function getLatexSpecs(): LatexTable
export function getLatexSpecs(grade: string): LatexSpec
export function getLatexSpecs(grade?: string) {
  // Only a left out grade returns the whole table. An empty string is looked up as a grade and
  // gives an empty object if there is none by that name.
  return grade === undefined ? latex.value : (latex.value[grade] ?? {})
}

export const loadActiveStandard = () =>
  readSettings(`${LAB_SETTINGS}/activeStandard`, ({ value }) => {
    // A missing or empty value is handed on as null. What is published next is read back from the
    // setting, so the page gets what the setting really holds.
    active.take((value as string | undefined) || null)
    publish({ activeStandard: active.value })
  })

/**
 * The write comes first: if it rejects, the standard in memory, the published one and the
 * listeners are left as they were.
 */
export async function saveActiveStandard(key: string) {
  const standard = standardOf(key)
  await writeSettings(
    `${LAB_SETTINGS}/activeStandard`,
    { value: standard },
    `Tiêu chuẩn đánh giá: ${standardLabels[standard]}`,
  )
  active.take(standard)
  publish({ activeStandard: standard })
  changed('standards')
  redraw()
}

/**
 * Keeps repeated loads from piling up listeners on the same document. It is set before
 * subscribing, so a second call returns at once.
 */
let following = false
/** Latex grades are followed as they change. */
function loadLatexSpecs() {
  if (following) return
  following = true
  onSnapshot(
    doc(db, LAB_SETTINGS, 'standardSpecs_latex'),
    (snapshot) => {
      latex.take((snapshot.data() as StandardDocument<LatexTable> | undefined)?.specs)
      redraw()
    },
    (error) => {
      // Firestore ends a listener after an error. Clearing the flag lets the next load subscribe
      // again.
      following = false
      console.warn('[standardSpecs_latex]', error.message)
    },
  )
}

const pathOf = (standard: Standard) => `${LAB_SETTINGS}/standardSpecs_${standard}`

/**
 * Waits for the two grade tables but not for latex, whose first snapshot may come after this has
 * resolved; that snapshot redraws the screen by itself.
 */
export async function loadStandardSpecs() {
  loadLatexSpecs()
  await Promise.all(
    (Object.keys(tables) as Standard[]).map((standard) =>
      readSettings(pathOf(standard), ({ specs }) => tables[standard].take(specs as GradeTable | undefined)),
    ),
  )
}

export async function saveStandardTable(standard: Standard, specs: GradeTable) {
  const data = { specs, updatedAt: thisMoment().toISOString(), updatedBy: me.name || 'system' }
  const stored = await writeSettings(pathOf(standard), data, `Đã lưu tiêu chuẩn ${standardLabels[standard]}!`)
  // Takes the table that the write returned, not the argument, so memory follows what was stored.
  tables[standard].take(stored.specs)
  changed('standards')
  redraw()
}

/**
 * Each call gives a fresh copy that the caller may edit freely.
 */
export const defaultTable = (standard: Standard): GradeTable => structuredCopy(defaults[standard])

publish({ activeStandard: active.value })
publish({
  loadActiveStandard,
  saveActiveStandard,
  loadStandardSpecs,
  loadLatexSpecs,
  getActiveSpecs,
  getLatexSpecs,
})
/**
 * Adds the `standards` topic to the shared news type. Being `void`, it carries no data: listeners
 * have to read the new state themselves.
 */
declare module '#utils/news' {
  interface News {
    /** Lots are judged otherwise: by another standard, other limits, rules or numbers of samples. */
    standards: void
  }
}
