// Signed copies in the editor: their cells, their buttons, their part in checks, progress and downloads.
import { redraw } from '#components/screens'
import { furtherChecks } from '#hosomuasam/checks/checks'
import {
  checkSignedEstimate,
  kiemHanBanKy,
  checkSignedContract,
  checkSignedResult,
  checkSignedNumbers,
} from '#hosomuasam/core/signed-status'
import { furtherFiles } from '#hosomuasam/documents/download'
import { parts } from '#hosomuasam/editor/parts'
import { on } from '#hosomuasam/events'
import { signedCopyCell, signedCopiesHead } from './cell'
import { openEoffice } from './eoffice'
import { moBanKy, taiBanKy, taiTepDaKy, xoaBanKy, xuatBoDaKy } from './files'
import { taiKinhNghiem } from './lessons'
import { docLaiMoiBanKy } from './read'
import { knownStatus } from './status'

// Importing this module is what connects it: the editor, the checks and the download reach signed
// copies through these shared objects. The two lists are appended to, so what others have
// registered stays.
parts.daKyHopLe = (pack, paper) => knownStatus(pack, paper).ma === 'hop_le'
parts.oBanKy = signedCopyCell
parts.veBanKyChung = signedCopiesHead
furtherChecks.push(kiemHanBanKy, checkSignedNumbers, checkSignedEstimate, checkSignedResult, checkSignedContract)
furtherFiles.push(taiTepDaKy)

/** Of the document whose upload was asked for. */
let kyKhuon = ''
/**
 * One hidden field serves all documents. Its change event does not tell which one was meant, so
 * `kyKhuon` has to be set before the click.
 */
const picker = document.createElement('input')
Object.assign(picker, {
  type: 'file',
  id: 'tepDaKy',
  accept: '.pdf,application/pdf,image/*',
  multiple: true,
  hidden: true,
})
document.body.append(picker)

on('click', '[data-ky-tai]', ({ dataset }) => {
  kyKhuon = dataset.kyTai!
  picker.click()
})
on<HTMLInputElement>('change', '#tepDaKy', (field) => {
  // Copied into an array first, because clearing the field also empties its list of files.
  const files = [...(field.files ?? [])]
  field.value = '' // the same file can be chosen again
  void taiBanKy(kyKhuon, files)
})
on('click', '[data-ky-eoffice]', ({ dataset }) => openEoffice(dataset.kyEoffice!, dataset.tim))
on('click', '[data-ky-mo]', ({ dataset }) => moBanKy(dataset.kyMo!))
on('click', '[data-ky-go]', ({ dataset }) => xoaBanKy(dataset.kyGo!))
// The dialog's code is loaded at the first click; later clicks get the same module.
on('click', '[data-ky-xem]', async ({ dataset }) => (await import('./collation-dialog')).openCollation(dataset.kyXem!))
on('click', '#btnDocLaiBanKy', docLaiMoiBanKy)
on('click', '#btnGhepDaKy', xuatBoDaKy)

// Not awaited: the page is usable meanwhile and is drawn again when the lessons have arrived.
void taiKinhNghiem().then(redraw)
