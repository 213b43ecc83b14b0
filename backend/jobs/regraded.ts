// A lot that failed one grade may get another. That it was tested under the first one stays known: no other sample takes its
// place there.
import { isTested, reader } from '#backend/rules/lot-verdicts'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { onWrite } from './index'

onWrite(SAMPLES, ({ backend: { documents }, path, before, after }) => {
  const [was, now] = [before, after] as unknown as [SvrSample | null, SvrSample | null]
  if (!was?.grade || !now || was.grade === now.grade || !isTested(reader(documents), was)) return
  documents.update(path, { testedAs: [...new Set([...(now.testedAs ?? []), was.grade])] })
})
