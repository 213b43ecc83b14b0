// What people have scanned and confirmed on the records of the sample company.
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib'
import type { Backend } from '#backend/services'
import type { Attachment } from '#records/attachments'
import type { StepTick } from '#records/next-steps'
import { pathPart } from '#utils/offline/attachments'
import { addDays } from '#utils/dates'

export const testerName = 'Võ Thị Nghiệm'

/** Vietnamese letters are missing in the fonts that every PDF has. */
export const withoutAccents = (text: string) =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/đ/g, 'd')
    .replace(/Đ/g, 'D')
    .replace(/[^\x20-\x7E°]/g, '-')

/** A page that says what the paper would. */
export async function scannedPage(lines: readonly string[]) {
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  const page = pdf.addPage([595, 842])
  lines.forEach((line, at) =>
    page.drawText(withoutAccents(line), { x: 60, y: 760 - at * 26, size: at ? 12 : 18, font }),
  )
  return pdf.save()
}

/** A paper in the folder of its record. */
export async function attachPaper(
  { files }: Backend,
  folder: string,
  day: string,
  lines: readonly [title: string, ...string[]],
): Promise<Attachment> {
  const ten = `${lines[0]}.pdf`
  const path = `${folder}/${Date.parse(day)}_${pathPart(withoutAccents(ten))}`
  const content = await scannedPage(lines)
  await files.put(path, content, 'application/pdf')
  return {
    ten,
    duong: path,
    url: files.url(path)!,
    co: content.length,
    ngay: `${day}T03:00:00.000Z`,
    nguoi: testerName,
  }
}

/** These steps were confirmed some days after the record was made. */
export const confirmedSteps = (day: string, ...steps: string[]): Record<string, StepTick> =>
  Object.fromEntries(
    steps.map((step) => [
      step,
      { by: 'kiemnghiem', byName: testerName, at: `${addDays(day, 4)}T03:00:00.000Z`, ghiChu: '' },
    ]),
  )
