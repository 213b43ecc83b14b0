// A statement leaves the company as a PDF: for a hand to sign, or signed through the signing service and kept.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { COMPANY_STAMPS, type CompanyStamp, pictureUrl, signatureImage, signingPurpose } from '#records/signing'
import { type Statement, STATEMENTS } from '#records/statements'
import { containerAddress } from '#eudr/containers/container-label'
import { EudrSettings } from '#eudr/settings'
import { EudrSign } from '#eudr/sign'
import { EudrAccess } from '#eudr/access'
import { containerBook } from '#eudr/containers/container-store'
import { orderBook } from '#eudr/orders/contract-store'
import { download } from '#utils/server/download'
import { pathPart, uploadFile } from '#utils/offline/attachments'
import { thisMoment } from '#utils/dates'
import { db, doc, getDoc, serverTimestamp } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { saveFile } from '#utils/papers/save-file'
import { asShown, reckonAnew, refuseOther, signerName, standsUnder } from './statement-changes'
import { buildPdf, type ContainerQr, noAssets, type SignAssets } from './statement-pdf'
import { statementBook, containersNow, plotsOf } from './statement-store'
import { EudrToll } from '#eudr/toll/toll'

async function loadStamp(): Promise<CompanyStamp | undefined> {
  for (const name of COMPANY_STAMPS) {
    const stamp = (await getDoc(doc(db, 'appConfig', name))).data() as CompanyStamp | undefined
    if (stamp?.imageBase64) return stamp
  }
  return undefined
}

async function loadSignAssets(): Promise<SignAssets> {
  const missing = (error: Error) => {
    console.warn('[DDS] chữ ký, con dấu:', error.message) // their places stay empty
    return undefined
  }
  const signature = await EudrSign.loadUserSignature().catch(missing)
  const stamp = await loadStamp().catch(missing)
  return {
    sigImg: pictureUrl(signatureImage(signature), signature?.mimeType),
    stampImg: pictureUrl(stamp?.imageBase64, stamp?.mimeType),
    signerName: signature?.userName || me.name,
  }
}

async function containerCodes(statement: Statement): Promise<ContainerQr[]> {
  const found: ContainerQr[] = []
  try {
    const { toDataURL } = await import('qrcode')
    for (const { containerCode: code } of containersNow(statement))
      found.push({ code, qr: await toDataURL(containerAddress(code), { margin: 1, width: 300 }) })
  } catch (error) {
    console.warn('[DDS] mã QR:', (error as Error).message)
  }
  return found
}

async function paperOf(statement: Statement, assets: SignAssets) {
  await Promise.all([containerBook.ensureLoaded(), orderBook.ensureLoaded(), EudrToll.ensureLoaded()])
  const [plotOf, codes] = await Promise.all([plotsOf(statement), containerCodes(statement)])
  const { tollPartnerId, tollPartnerName } = statement
  const nameOf = (owner: string) => (owner === tollPartnerId && tollPartnerName) || EudrToll.nameOf(owner)
  /** Maps of partners name no teams. */
  const find = (code: string) => {
    const plot = plotOf(code)
    return plot && { ...plot, team: plot.team || nameOf(plot.owner) }
  }
  return buildPdf({ statement, order: orderBook.byId(statement.orderId), find, codes, assets })
}

export async function exportPDF(id: string) {
  const statement = statementBook.byId(id)
  if (!statement) return
  await EudrSettings.init()
  const isStamped = EudrSettings.get().ddsStampOnExport && standsUnder(statement)
  const pdf = await paperOf(statement, isStamped ? await loadSignAssets() : noAssets)
  saveFile(`${statement.code || id}.pdf`, pdf.output('blob'))
}

/** The service's own address lives for a quarter of an hour: the file is copied at once. False when that fails. */
async function keepSigned({ id, code }: Statement, address: string): Promise<boolean> {
  try {
    const file = new Blob([await download(address)], { type: 'application/pdf' })
    const signedPdfUrl = await uploadFile(`eudr_docs/dds/${id}/${pathPart(code || id)}_signed.pdf`, file)
    return !!(await FirestoreService.changeDoc(STATEMENTS, id, () => ({ signedPdfUrl, signedPdfTam: false })))
  } catch (error) {
    console.error('[DDS] lưu tệp đã ký:', error)
    return false
  }
}

export async function signDDS(id: string) {
  if (!EudrAccess.guardGiven('dds:approve')) return
  try {
    const read = await asShown(id)
    if (!read) return
    const declared = await reckonAnew(read)
    if (!declared) return
    const statement = { ...read, ...declared }
    const { code = '' } = statement
    // The signature approves it: the signed paper must not call itself a draft, nor bear the day on which it was drafted.
    const signed = { ...statement, status: 'approved', signedAt: thisMoment() } as const
    const pdf = await paperOf(signed, await loadSignAssets())
    showToast(`Đang gửi ký số DDS ${code}…`, 'info')
    const address = await EudrSign.sign({
      pdfBase64: pdf.output('datauristring').split(',')[1]!,
      fileName: `${code}_signed.pdf`,
      reason: `Ky phe duyet DDS EUDR: ${code}`,
      pageCount: pdf.getNumberOfPages(),
      pageHeightPt: 841.89,
      purpose: signingPurpose(STATEMENTS, id, 'approve'),
    })
    const stored = await FirestoreService.changeDoc(STATEMENTS, id, (now) => {
      const isOthers = ![read.signedPdfUrl, address].includes(now.signedPdfUrl as string | undefined)
      if (isOthers) throw new Error(`${now.signedBy} vừa ký duyệt DDS này.`)
      refuseOther(read, now) // somebody may enter the EU's numbers while the signer is at his telephone
      return {
        ...declared,
        status: 'approved',
        signedPdfUrl: address,
        signedPdfTam: true,
        signedAt: serverTimestamp(),
        signedBy: signerName(),
      }
    })
    if (!stored) throw new Error('DDS này vừa bị xóa trên máy khác.')
    // Only now: the copy takes the place of an earlier one, and a colleague who signs at the same moment would lose his.
    const kept = await keepSigned(statement, address)
    if (kept) showToast(`✅ Đã ký số DDS ${code}!`, 'success')
    else
      showToast(
        `⚠ Đã ký số DDS ${code} nhưng KHÔNG lưu được tệp về hệ thống — link chỉ mở được ~15 phút. Tải PDF ngay hoặc ký lại.`,
        'error',
      )
    await statementBook.refresh()
    redraw()
  } catch (error) {
    console.error(error)
    showToast(`Ký số lỗi: ${(error as Error).message}`, 'error')
  }
}
