// A storage lot whose code is corrected takes along the samples that the factory has sent of it: certificates print that code.
import { reader } from '#backend/rules/reader'
import { latexSettled } from '#chatluong/samples/core/settled'
import { LATEX_SAMPLES } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import { STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { onWrite } from './index'

onWrite(STORAGE_LOTS, ({ backend: { documents }, id: lot, before, after }) => {
  const [was, is] = [before, after] as [StorageLot | null, StorageLot | null]
  if (!was?.code || !is?.code || was.code === is.code) return
  const { earlier } = reader(documents)
  for (const sample of earlier(LATEX_SAMPLES, 'lyTamLoId', '==', lot) as unknown as LatexSample[])
    if (sample.batchNM === was.code && !latexSettled(sample, earlier)?.fields.includes('batchNM'))
      documents.update(`${LATEX_SAMPLES}/${sample.id}`, { batchNM: is.code })
})
