// A storage lot whose code is corrected takes along the samples that the factory has sent of it: certificates print that code.
// One that turns out to hold the other kind of latex takes along those of the laboratory, which judges them by their grade.
// A compartment that gets another number takes its campaigns along, which go by its name in all tables.
import { tankOf } from '#backend/rules/issued-certificates'
import { reader } from '#backend/rules/reader'
import { all } from '#backend/trace/records'
import { latexSettled } from '#chatluong/samples/core/settled'
import { binLabel } from '#eudr/blending/core/compartments'
import { BLENDING, type BlendingTank } from '#records/blending'
import { LATEX_SAMPLES } from '#records/laboratory'
import { STORAGE_LOTS } from '#records/latex-workbook'
import { LINE_RECORDS } from '#records/line-records'
import { tenLoai } from '#sanxuat/lytam/specification'
import { onChange } from './index'

onChange(STORAGE_LOTS, ['code'], ({ backend: { documents }, id: lot, before: was, after: is }) => {
  if (!was.code || !is.code) return
  const { earlier } = reader(documents)
  for (const sample of all(documents, LATEX_SAMPLES, { where: [['lyTamLoId', '==', lot]] }))
    if (sample.batchNM === was.code && !latexSettled(sample, earlier)?.fields.includes('batchNM'))
      documents.update(`${LATEX_SAMPLES}/${sample.id}`, { batchNM: is.code })
})

onChange(STORAGE_LOTS, ['loai'], ({ backend: { documents }, id: lot, before: was, after: is }) => {
  if (!was.code || !is.loai) return
  const from = reader(documents)
  for (const sample of all(documents, LATEX_SAMPLES, { where: [['batchNM', '==', was.code]] })) {
    const isOwn = sample.grade === tenLoai(was.loai) && tankOf(from, sample)?.id === lot
    if (isOwn && !latexSettled(sample, from.earlier)?.fields.includes('grade'))
      documents.update(`${LATEX_SAMPLES}/${sample.id}`, { grade: tenLoai(is.loai) })
  }
})

const nameOf = (bin: BlendingTank) => (bin.binNumber ? binLabel({ ...bin, binYear: undefined }) : '')
onChange(BLENDING, nameOf, ({ backend: { documents }, id: compartment, before, after }) => {
  const [was, is] = [nameOf(before), nameOf(after)]
  if (!was || !is) return
  const campaigns = documents.list(LINE_RECORDS, { where: [['storageCompartment', '==', compartment]] })
  for (const { path, data } of campaigns) {
    const [name, year] = data.storageBinLabel?.split('/') ?? []
    if (name !== was) continue
    const label = year ? `${is}/${year}` : is
    documents.update(path, {
      storageBinLabel: label,
      ...(data.storageInfo && { 'storageInfo.binLabel': label }),
    })
  }
})
