// Signs a PDF of traceability with the person's own signature, through the group's signing service.
import {
  bareSignature,
  SIGNER_IDENTITY,
  type SignerIdentity,
  type SigningSettings,
  USER_SIGNATURES,
  type UserSignature,
} from '#records/signing'
import { auth } from '#utils/server/backend'
import { db, doc, getDoc } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { KySo, type Submitted, waitForSigning } from '#utils/papers/signing'

/** Where the signature stands on a document's last page: points from its top left corner. */
export const SIGNATURE_BOX = { x: 368, y: 690, width: 170, height: 62 }

/**
 * Text of the error from the latest lookup. `sign` reads it straight after the signature lookup,
 * to tell a failed read from a person who has no signature image.
 */
let lastError = ''

/** Applications store a person's records under different ids: every one that the person has is tried. */
async function ofPerson<Found>(collection: string): Promise<Found | null> {
  lastError = ''
  const { id, uid } = me.record ?? {}
  // The Set drops repeated ids, so no document is asked for twice, and ids that are missing are
  // skipped. The order counts: the first document that exists wins.
  for (const key of new Set([id, uid, auth.currentUser?.uid]))
    if (key)
      try {
        const found = await getDoc(doc(db, collection, key))
        if (found.exists()) return found.data() as Found
      } catch (error) {
        // A failed read does not end the search, because the next id may still have the record.
        lastError = (error as Error).message
      }
  // Null means both "no such record" and "could not be read"; only `lastError` tells them apart.
  return null
}

export interface ToSign {
  pdfBase64: string
  fileName: string
  reason: string
  /**
   * Also serves as the number of the page that gets the signature, counted from 1.
   */
  pageCount: number
  pageHeightPt: number
  /** `signingPurpose` */
  purpose: string
}

export const EudrSign = {
  loadConfig: () => KySo.napCauHinh(),
  loadUserSignature: () => ofPerson<UserSignature>(USER_SIGNATURES),

  /** Gives the address of the signed file, which works for 15 minutes. Fails with what the signer has to know. */
  async sign({ pdfBase64, fileName, reason, pageCount, pageHeightPt, purpose }: ToSign): Promise<string> {
    const config = await EudrSign.loadConfig()
    if (!config) throw new Error('Chưa có cấu hình ký số. Hãy báo quản trị viên.')
    const signature = await EudrSign.loadUserSignature()
    const imageBase64 = bareSignature(signature)
    if (!imageBase64)
      throw new Error(
        lastError
          ? `Không đọc được chữ ký của bạn: ${lastError}`
          : 'Bạn chưa có ảnh chữ ký. Hãy tải ảnh chữ ký lên ở trang ISO rồi ký lại.',
      )
    // This lookup clears `lastError`, so it has to stay after the check of the signature image. It
    // may find nothing: phone and email then come from the person's own record, and the email at
    // last from the login. An empty string is passed over in the same way.
    const known = await ofPerson<SignerIdentity>(SIGNER_IDENTITY)
    const { x, y, width: widthPt, height: heightPt } = SIGNATURE_BOX
    const answer = await KySo.guiKy(config, {
      vaiTro: 'duyet',
      phone: known?.phone || me.record?.phone,
      email: known?.email || me.record?.email || auth.currentUser?.email || undefined,
      fileName,
      title: reason,
      signerInfo: { reason, name: signature?.userName },
      signatureImages: [
        {
          type: 'signature',
          pageNumber: pageCount,
          isPtBased: true,
          x,
          y,
          widthPt,
          heightPt,
          pageHeightPt,
          imageBase64,
        },
      ],
      pdfBase64,
      purpose,
    })
    if (!answer.success) throw new Error(answer.thongBao || answer.error || 'Dịch vụ ký số không nhận hồ sơ.')
    // The job id is relied on only here, after an answer without success has been thrown.
    return EudrSign._poll(config, answer.jobId!, answer.cach)
  },

  async _poll(config: SigningSettings | null, jobId: string, cach: Submitted['cach']): Promise<string> {
    let told = ''
    const { status, signedPdfUrl, message } = await waitForSigning(
      config,
      { jobId, cach },
      {
        onState(state) {
          // The same state may be reported again and again while the signing is pending, so a
          // message is shown only when it differs from the last one: "A", "A", "B" gives two
          // notices. Other states are left to the code after the wait.
          if (state.status !== 'pending' || !state.message || state.message === told) return
          told = state.message
          notify(told, 'info')
        },
      },
    )
    // The address alone decides success, whatever the status says. Without it, 'late' gets its own
    // text, and other endings show the service's message or, failing that, the bare status.
    if (signedPdfUrl) return signedPdfUrl
    throw new Error(status === 'late' ? 'Hết thời gian chờ ký (5 phút)' : `Ký số thất bại: ${message || status}`)
  },
}

publish({ EudrSign })
