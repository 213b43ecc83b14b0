// A storage lot whose code is corrected takes along the samples that the factory has sent of it: certificates print that code.
// One that turns out to hold the other kind of latex takes along those of the laboratory, which judges them by their grade.
// A compartment that gets another number takes its campaigns along, which go by its name in all tables.
import { tankOf } from '#backend/chatluong/rules/tanks-of-samples'
import { readerFor } from '#backend/rules/reader'
import { latexSettled } from '#chatluong/samples/core/settled'
import { binLabel } from '#eudr/blending/core/compartments'
import { BLENDING, type BlendingTank } from '#records/blending'
import { LATEX_SAMPLES } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import { STORAGE_LOTS } from '#records/latex-workbook'
import { LINE_RECORDS } from '#records/line-records'
import { tenLoai } from '#sanxuat/lytam/specification'
import type { FindRecords } from '#utils/documents/settled'
import { correct } from '#backend/jobs/correct'
import { onChange } from '#backend/jobs/index'

const held = (field: keyof LatexSample) => (sample: LatexSample, find: FindRecords) =>
  latexSettled(sample, find)?.fields.includes(field)

onChange(STORAGE_LOTS, ['code'], ({ backend: { documents }, id, before, after: { code } }) => {
  const named = { lyTamLoId: id, batchNM: before.code }
  if (before.code && code) correct(documents, LATEX_SAMPLES, named, { batchNM: code }, held('batchNM'))
})

onChange(STORAGE_LOTS, ['loai'], ({ backend: { documents }, id, before, after }) => {
  if (!before.code || !after.loai) return
  const grade = tenLoai(after.loai)
  const isOwn = (sample: LatexSample) => tankOf(readerFor(documents), sample)?.id === id
  const named = { batchNM: before.code, grade: tenLoai(before.loai) }
  correct(documents, LATEX_SAMPLES, named, (sample) => (isOwn(sample) ? { grade } : undefined), held('grade'))
})

const nameOf = (bin: BlendingTank) => (bin.binNumber ? binLabel({ ...bin, binYear: undefined }) : '')
onChange(BLENDING, nameOf, ({ backend: { documents }, id, before, after }) => {
  const [was, is] = [nameOf(before), nameOf(after)]
  if (!was || !is) return
  correct(documents, LINE_RECORDS, { storageCompartment: id }, ({ storageBinLabel = '', storageInfo }) => {
    const [name, year] = storageBinLabel.split('/')
    if (name !== was) return undefined
    const label = year ? `${is}/${year}` : is
    return { storageBinLabel: label, ...(storageInfo && { storageInfo: { ...storageInfo, binLabel: label } }) }
  })
})
