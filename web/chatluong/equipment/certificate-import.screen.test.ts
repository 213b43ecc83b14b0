/*
 * Checks that a certificate cannot be applied while its device is unsent, and can be once the
 * device has been sent. The reader's answer is scripted, so the reading always finds one
 * certificate. With the network cut, a new device is saved and assigned, and applying is refused;
 * after the sync the same button leads to the question.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test, vi } from 'vitest'
import { certificateReader } from '#backend/chatluong/functions/printed-certificates'
import { scriptAnswers } from '#backend/outside/ai'
import { cutNetwork, withBackend } from '#backend/testing'
import { syncLocalToFirestore } from '#chatluong/frame/lists'
import { QlclCalibImport } from './certificate-import'
import { devices } from './equipment'

const button = (text: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === text)

test('the certificate of a device that waits for the network waits with it', async () => {
  await withBackend()
  await devices.load()
  const certificate = { certNo: 'HC-1', calibratedAt: '2026-11-02', calibDueAt: '2027-11-02' }
  const stop = scriptAnswers(certificateReader, () => JSON.stringify({ certs: [certificate] }))
  const scan = await PDFDocument.create()
  scan.addPage()
  const file = new File([(await scan.save()) as Uint8Array<ArrayBuffer>], 'giay.pdf', { type: 'application/pdf' })
  // Not awaited, because it goes on only when a file has been chosen, which happens below.
  void QlclCalibImport.open()
  const input = document.querySelector<HTMLInputElement>('input[type=file]')!
  // The file dialog cannot be used from here, so the property is replaced on the element and the
  // change event sent by hand.
  Object.defineProperty(input, 'files', { value: [file] })
  input.dispatchEvent(new Event('change'))
  await vi.waitFor(() => expect(document.body.textContent).toContain('HC-1'), 20_000)
  stop()

  cutNetwork()
  await devices.save({ code: 'CB-9', name: 'Cân' })
  QlclCalibImport.datThietBiTheoChu(0, 'CB-9')
  const apply = () => vi.waitFor(() => button('Áp dụng 1 giấy')!.click())
  await apply()
  await vi.waitFor(() => expect(document.body.textContent).toContain('chưa gửi lên máy chủ'))

  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  await syncLocalToFirestore()
  await apply()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Áp dụng 1 giấy vào hồ sơ thiết bị?'))
})
