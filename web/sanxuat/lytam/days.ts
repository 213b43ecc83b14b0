// Many days of the workbook at once, as the server has them: a report on a part of them would be wrong without a sign.
import { WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'

/** By day; a day that nobody has written is missing. */
export async function readDays(from: string, to: string): Promise<Record<string, WorkbookDay>> {
  const { docs } = await getDocsFromServer(
    query(collection(db, WORKBOOK_DAYS), where('ngay', '>=', from), where('ngay', '<=', to)),
  )
  return Object.fromEntries(docs.map((one) => [String(one.get('ngay')), one.data() as WorkbookDay]))
}
