// Corrective actions by the numbers that complaints and nonconforming work name.
import { redraw } from '#components/screens'
import { ISO_NCRS } from '#records/shared-register'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'

export interface FoundAction {
  id: string
  ncrCode: string
  status: string
  labStatus: string
  labKind: string
  domain: string
}

const found = new Map<string, FoundAction | null>()

/** null: there is none with this number; undefined: it is being looked up, and the page is drawn again after it. */
export function timHDKP(number: string) {
  const known = found.get(number.trim())
  if (known === undefined) void lookUpActions([{ maHDKP: number }])
  return known
}
const asking = new Set<string>()

/** After this page has written a record of the shared register: it is looked up again. */
export const forgetAction = (number: string) => void found.delete(number.trim())

const BATCH_SIZE = 10

/** Asks for each number once per page; of several records one that is no nonconforming work counts. */
export async function lookUpActions(records: readonly { maHDKP?: string }[], again = false) {
  if (again) asking.clear()
  const asked = new Set(
    records.map(({ maHDKP }) => maHDKP?.trim() ?? '').filter((one) => one && !found.has(one) && !asking.has(one)),
  )
  const numbers = [...asked]
  for (const number of numbers) asking.add(number)
  for (let at = 0; at < numbers.length; at += BATCH_SIZE) {
    const group = numbers.slice(at, at + BATCH_SIZE)
    try {
      const { docs } = await getDocsFromServer(query(collection(db, ISO_NCRS), where('ncrCode', 'in', group)))
      for (const number of group) found.set(number, null)
      for (const one of docs) {
        const { ncrCode = '', status = '', labStatus = '', labKind = '', domain = '', deleted } = one.data()
        const before = found.get(ncrCode)
        if (deleted || (before && before.labKind !== 'nonconforming')) continue
        found.set(ncrCode, { id: one.id, ncrCode, status, labStatus, labKind, domain })
      }
    } catch (error) {
      console.warn('Tra số phiếu HĐKP (isoNCRs):', (error as Error).message)
    }
  }
  for (const number of numbers) if (found.has(number)) asking.delete(number) // what failed is asked at the next load
  if (numbers.length) redraw()
}
