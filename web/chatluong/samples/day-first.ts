// A day of the sample book in front of the book: people wait for that day, not for all years. It is asked for as soon as
// somebody is signed in, and shown until the book itself is there.
import { redraw } from '#components/screens'
import { labRecords, LATEX_SAMPLES, SAMPLES } from '#records/laboratory'
import type { LatexSample, SvrSample } from '#records/laboratory-samples'
import { auth } from '#utils/server/backend'
import { collection, db } from '#utils/db'
import { deviceText } from '#utils/device-store'
import { afterFrame } from '#utils/page/idle'
import { networkIsAway } from '#utils/network'
import { readWhole } from '#utils/lists/whole-collection'

let asked = ''
let answer: SvrSample[] | undefined

/** Nobody waits longer for it, ms. */
const TIMEOUT_MS = 3000
let stands = () => {}
let behind: Promise<unknown> = Promise.resolve()
/** For the page's start: asks for the day, and begins `work` once it stands there, or cannot come. */
export function dayFirst(day: string, work: () => Promise<unknown>) {
  const shown = new Promise<void>((done) => (stands = done))
  askDay(day)
  return (behind = Promise.race([shown, new Promise((done) => setTimeout(done, TIMEOUT_MS))]).then(work))
}
/** The book comes behind that work. */
export const behindDay = () => behind
let isShown = false
/** It stands there, or something else that people wait for. */
export function dayStands() {
  if (!isShown) afterFrame(stands)
  isShown = true
}

/** The server knows nothing of it. */
const somethingWaits = (name: string) =>
  Number(deviceText('fieldEntries')) > 0 || !!deviceText(labRecords(name, auth.currentUser?.uid ?? ''))

/** An older answer is of no use, ms. */
const MAX_AGE_MS = 10_000
let early: { day: string; at: number; found: Promise<SvrSample[]> } | undefined
/** While the page's files are on their way: the next who asks for the samples of this day takes the answer. */
export function askEarly(day: string) {
  const found = ask(day)
  found.catch(() => {})
  early = { day, at: Date.now(), found }
}

/** Prepared on this day, as the server has them. Fails where it does not answer, or lacks what was entered here. */
export function samplesOn(day: string) {
  const asked = early
  early = undefined
  return asked?.day === day && Date.now() - asked.at < MAX_AGE_MS ? asked.found : ask(day)
}
async function ask<Sample = SvrSample>(day: string, name = SAMPLES, field = 'prepDate') {
  if (networkIsAway() || somethingWaits(name)) throw new Error('Máy chủ chưa có đủ mẫu của ngày này.')
  const found = await readWhole(collection(db, name), [[field, '==', day]])
  return found.map(({ id, data }) => ({ ...data, id }) as Sample)
}
/** The same of latex. Some samples name only the day on which they were taken: that is when they are prepared. */
export async function latexOn(day: string) {
  const found = await Promise.all(
    ['prepDate', 'sampleDate'].map((field) => ask<LatexSample>(day, LATEX_SAMPLES, field)),
  )
  return [...new Map(found.flat().map((sample) => [sample.id, sample])).values()]
}

/** One question for each day; without an answer the book alone shows it. */
export function askDay(day: string) {
  if (!day || asked === day) return
  asked = day
  answer = undefined
  samplesOn(day)
    .then((found) => {
      if (asked !== day) return
      answer = found
      redraw()
    })
    .catch(dayStands)
}

/** The samples of this day as the server has them; nothing as long as it has not answered. */
export function dayAlone(day: string) {
  askDay(day)
  return day && asked === day ? answer : undefined
}

/** What the device has kept of the book, with that day as it is now: what stood there must not go away again. */
export function withDay(kept: SvrSample[]) {
  if (!answer || !kept.length) return kept // a day is no book
  const ids = new Set(answer.map(({ id }) => id))
  return [...kept.filter(({ id, prepDate }) => prepDate !== asked && !ids.has(id)), ...answer]
}
