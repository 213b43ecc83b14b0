// What follows a write of documents and records: the file of a deleted record goes with it, whoever stored it, earlier
// ones stay; a signature serves one document.
import { type SentToSign, sentToSign } from '#backend/outside/signing-contract'
import { namesOwnFile } from '#backend/rules/iso'
import { ISO_DOCUMENTS, type IsoDocument } from '#records/iso-documents'
import { ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { onWrite } from './index'

onWrite(ISO_RECORDS, async ({ backend, id, before, after }) => {
  const record = before as IsoRecord | null
  if (!after && record?.filePath && namesOwnFile(id, record)) await backend.files.remove(record.filePath)
})

const SIGNATURES = ['digitalSignatureDrafter', 'digitalSignatureReviewer', 'digitalSignature'] as const

onWrite(ISO_DOCUMENTS, ({ backend: { documents }, id, before, after }) => {
  for (const name of SIGNATURES) {
    const job = (after as IsoDocument | null)?.[name]?.jobId
    if (typeof job !== 'string' || job === (before as IsoDocument | null)?.[name]?.jobId || !/^[\w-]+$/.test(job))
      continue
    const sent = documents.get<SentToSign>(sentToSign(job))
    if (sent && !sent.usedFor) documents.update(sentToSign(job), { usedFor: id })
  }
})
