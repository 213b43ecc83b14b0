// Saving a sample of centrifuged latex. Its results are filed by its number and day, so no other sample may have the
// number, and they go along when one of the two changes.
import { LATEX_SAMPLES } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import { showToast } from '#components/toast'
import { filedAs, nextLatexNumber } from '#chatluong/sheets/core/latex'
import { refileIn, showRefiled } from '#chatluong/sheets/refiling'
import { me } from '#utils/me'
import { latexSampleList, latexSamples } from './samples'
import { loadTestsLatex, sheetLists, testsLatex } from '#chatluong/sheets/sheets'
import { today } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, query, runTransaction, serverTimestamp, where } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { lostRows } from '#utils/documents/lost-numbers'
import { isOffline } from '#utils/documents/when-saved'

/** Numbers of samples, and of results whose sample was deleted. */
const usedNumbers = () =>
  new Set(
    [...latexSamples, ...testsLatex.flatMap(({ rows = [] }) => rows.map(({ lot }) => ({ batchPKN: String(lot) })))].map(
      ({ batchPKN = '' }) => batchPKN,
    ),
  )

const lost = lostRows<LatexSample>(LATEX_SAMPLES)
const givenNumbers = () => new Set([...usedNumbers(), ...lost.map(({ batchPKN = '' }) => batchPKN)])
export const generateLatexBatchPKN = () => nextLatexNumber(latexSamples.length, givenNumbers(), today())

/** Without a network only this device is asked. */
async function isTaken(number: string) {
  if (!sheetLists.LATEX.fresh) await loadTestsLatex()
  if (usedNumbers().has(number)) return true
  if (navigator.onLine === false) return false
  try {
    const same = query(collection(db, latexSampleList.name), where('batchPKN', '==', number))
    return !(await getDocsFromServer(same)).empty
  } catch (error) {
    if (isOffline(error)) return false
    throw error
  }
}

async function refuseTaken(number: string | undefined) {
  if (!number || !(await isTaken(number))) return
  await latexSampleList.load() // the free one is free everywhere
  throw new Error(`Số P.KN ${number} đã dùng rồi. Số còn trống: ${generateLatexBatchPKN()}.`)
}

/** "5,1" and "Bồn 5.1" are tank 5.1 of the factory's book, by whose numbers certificates find the latex. */
const asInBook = (number: string) => number.replace(/^(?:bồn\s*)?(\d{1,2})[.,](\d{1,2})$/iu, '$1.$2')

/** Only digits follow in such a number: with an "O" for a 0 it would be another lot, which nobody tells from the first. */
function inDigits(number: string) {
  const digits = number.slice(3).replace(/o/giu, '0').replace(/[il]/giu, '1')
  return /^LTX$/iu.test(number.slice(0, 3)) && /^\d{6}-\d+$/u.test(digits) ? `LTX${digits}` : number
}

/** A new sample, or what was changed in a stored one since the form showed it. */
export async function saveLatexSample(typed: Partial<LatexSample>, stored?: LatexSample, shown?: object) {
  const record = {
    ...typed,
    ...(typed.batchNM && { batchNM: asInBook(typed.batchNM) }),
    ...(typed.batchPKN && { batchPKN: inDigits(typed.batchPKN) }),
  }
  const number = record.batchPKN === stored?.batchPKN ? undefined : record.batchPKN
  await refuseTaken(number)
  const updatedBy = me.id || null
  const { sampleDate } = record
  const whole = { ...record, ...(sampleDate && { prepDate: sampleDate }), type: 'Latex' as const, updatedBy }
  if (!stored) {
    const fresh = { ...whole, status: 'pending', result: null, createdBy: updatedBy }
    try {
      await latexSampleList.save(fresh, undefined, 'Soạn mẫu latex thành công!')
    } catch (error) {
      await refuseTaken(number) // by somebody who saved at the same moment
      throw error
    }
  } else if (!(await moveResults(stored, whole)))
    await latexSampleList.save(whole, stored.id, 'Cập nhật soạn mẫu latex thành công!', shown)
}

/** Saves the sample together with its results. False: it has none that would have to move. */
async function moveResults(stored: LatexSample, record: Partial<LatexSample>) {
  const [from, to] = [filedAs(stored), filedAs({ ...stored, ...record })]
  if (isUnsentId(stored.id) || !from.lot || (from.lot === to.lot && from.day === to.day)) return false
  if (!sheetLists.LATEX.fresh) await loadTestsLatex()
  const holding = testsLatex.filter(({ rows }) => rows?.some(({ lot }) => String(lot) === from.lot))
  if (!holding.length && (sheetLists.LATEX.fresh || stored.status === 'pending')) return false
  if (!sheetLists.LATEX.fresh)
    throw new Error('Mẫu đã có kết quả thử nghiệm: cần có mạng để đổi ngày hoặc số P.KN của mẫu.')
  if (!to.lot) throw new Error('Mẫu đã có kết quả thử nghiệm: không bỏ trống số P.KN được.')
  const written = await runTransaction(db, async (transaction) => {
    const sheets = await refileIn(transaction, 'LATEX', holding, from, to)
    transaction.update(doc(db, latexSampleList.name, stored.id), { ...record, updatedAt: serverTimestamp() })
    return sheets
  })
  latexSampleList.put(stored.id, record)
  showRefiled('LATEX', written)
  showToast('Cập nhật soạn mẫu latex thành công!', 'success')
  return true
}
