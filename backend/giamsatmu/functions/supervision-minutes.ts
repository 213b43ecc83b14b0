// Digital signatures of supervision minutes: the signed file becomes their next version, and the row counts as signed.
import { type SentToSign, sentToSign } from '#backend/outside/signing-contract'
import { signedCopy } from '#backend/outside/signed-copy'
import { isFor } from '#backend/rules/signatures'
import { bbDanhSachKy, bbTrangThai, signatureOf, staleToSign } from '#giamsatmu/minutes/core/rights'
import { minutesStamp } from '#giamsatmu/minutes/core/values'
import { signingPurpose } from '#records/signing'
import { type MinutesSignature, SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { callable, FunctionError, sentText, writersOnly } from '#backend/functions/registry'

// Runs in one order: check the input, answer a repeated request from what is stored, check the
// rights, fetch the signed file, check again, then write. The fetch and the upload are awaited, so
// the minutes may change in the meantime; nothing read before them is trusted for the write
// without the second check.
callable('bbFetchSignedPdf', writersOnly, async (call) => {
  const { data, caller, backend } = call
  const { documents, files } = backend
  const [id, jobId, kyKey] = [data.bbId, data.jobId, data.kyKey].map((value) => sentText(value, 400))
  // The id becomes part of a document path, so a slash in it would lead to another level; one test
  // over both joined strings covers the job id too.
  if (!id || !jobId || !kyKey || /\//.test(id + jobId))
    throw new FunctionError('INVALID_ARGUMENT', 'Thiếu thông tin ký.')
  const path = `${SUPERVISION_MINUTES}/${id}`

  /** Asked before the file is fetched, and again when it is here. */
  function check() {
    const minutes = documents.get<SupervisionMinutes>(path)
    if (!minutes) throw new FunctionError('NOT_FOUND', 'Biên bản không còn.')
    const row = bbDanhSachKy(minutes).find((one) => one.kyKey === kyKey && one.uid === caller.uid)
    if (!row) throw new FunctionError('PERMISSION_DENIED', 'Dòng ký này không phải của bạn.')
    if (bbTrangThai(minutes) !== 'choKy') throw new FunctionError('FAILED_PRECONDITION', 'Biên bản không còn chờ ký.')
    if (signatureOf(minutes, row)) throw new FunctionError('FAILED_PRECONDITION', 'Vai này bạn đã ký rồi.')
    // Stored over it, this file would lose the signatures of the others.
    if (minutes.pdfVersion !== data.basePdfVersion)
      throw new FunctionError(
        'FAILED_PRECONDITION',
        'Trong lúc bạn ký, biên bản đã có bản PDF mới hơn. Bấm ký lại để ký trên bản mới.',
      )
    if (staleToSign(minutes)) throw new FunctionError('FAILED_PRECONDITION', staleToSign(minutes))
    return { minutes, row }
  }

  const purpose = signingPurpose(SUPERVISION_MINUTES, id, kyKey)
  const request = documents.get<SentToSign>(sentToSign(jobId))
  const stored = documents.get<SupervisionMinutes>(path)
  // Stored before, and the answer got lost: the page asks again.
  if (signatureOf(stored, { kyKey })?.cach === 'pki' && request?.uid === caller.uid && request.purpose === purpose)
    return { pdfVersion: stored!.pdfVersion }
  const { minutes } = check()
  if (!isFor(request, caller.uid, purpose, files.find(minutes.pdfPath ?? '')))
    throw new FunctionError('FAILED_PRECONDITION', 'Hồ sơ ký này không phải của bản PDF hiện tại. Bấm ký lại.')

  const started = Date.now()
  const bytes = await signedCopy(call, jobId)
  const fetched = Date.now()
  // Minutes without a version count as 0, so the first signed file is version 1 and one signed on
  // version 3 becomes 4. The number still holds after the waiting, because both checks insist on
  // the same base version.
  const pdfVersion = (minutes.pdfVersion ?? 0) + 1
  const name = `${path}/bienban_v${pdfVersion}_${fetched}.pdf`
  // Stored before the minutes name it, so that they never point to a file that has yet to arrive.
  await files.put(name, bytes, 'application/pdf')

  // From here to the write nothing is awaited, so no other signature can slip in between.
  const { row } = check()
  const signature: MinutesSignature = { ten: row.ten, vai: row.vai, luc: minutesStamp(), cach: 'pki' }
  const version = { pdfVersion, pdfPath: name, pdfUrl: files.url(name) }
  const changes = { ...version, chuKy: { [kyKey]: signature }, updatedAt: new Date(), updatedBy: caller.uid }
  // The new chuKy holds this one row; the merge is what leaves the signatures of the others
  // standing.
  documents.set(path, changes, { merge: true })
  return { pdfVersion, doThoiGian: { tai: fetched - started, luu: Date.now() - fetched } }
})
