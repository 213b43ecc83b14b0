/*
 * Runs the equipment band against a test backend, from reading the records to saving a
 * confirmation. Three records are stored, but the band must count one: the older record is
 * superseded and the orphan has no device in the register. A click in the band opens the panel,
 * and submitting its form must both raise the count in the band and reach the stored document.
 * Register, panel and user are shared module state, so they are set up first and cleared at the
 * end.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { setCurrentUser } from '#utils/current-user'
import { modules } from '#utils/modules'
import { QlclBuoc } from './next-steps'
import { equipment } from '#chatluong/frame/page'

/**
 * Finds the first button containing the text; the `!` hides a miss, so the polls below can wait
 * for undefined to become a button.
 */
const button = (text: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('button')].find((one) => one.textContent!.includes(text))!

test('the band above the register leads to the newest record of each device, and follows what is confirmed', async () => {
  const sheet = (equipId: string, ngay: string) => ({
    equipId,
    ngay,
    loai: 'baotri',
    soGiay: `BT-${ngay}`,
    fileUrl: '/f',
  })
  const backend = await withBackend({
    [`${EQUIPMENT_RECORDS}/old`]: sheet('d', '2026-03-01'),
    [`${EQUIPMENT_RECORDS}/new`]: sheet('d', '2026-09-01'),
    [`${EQUIPMENT_RECORDS}/orphan`]: sheet('deleted', '2026-09-01'),
  })
  setCurrentUser('tester', { name: 'tester', role: 'admin' })
  equipment.splice(0, Infinity, { id: 'd', code: 'MX-01', name: 'Máy khuấy', status: 'active', conclusion: 'PH' })
  document.body.innerHTML = '<div id="qlclBuocTomTat"></div>'
  const shown = () => {
    // Draws at once, so the text read next is not that of an earlier state.
    drawNow()
    return document.getElementById('qlclBuocTomTat')!.textContent!.replace(/\s+/g, ' ')
  }
  try {
    await QlclBuoc.napTatCa()
    expect(shown()).toContain('1 hồ sơ thiết bị chưa làm xong')
    expect(shown()).toMatch(/MX-01 — Máy khuấy · BT-2026-09-01 · 1\/4 bước/)
    expect(shown()).toMatch(/1 thiết bị đang ghi kết luận PH\/KPH "tự đánh giá".*MX-01 — Máy khuấy/)

    button('Máy khuấy').click()
    await expect.poll(() => button('Xác nhận đã làm')).toBeTruthy()
    button('Xác nhận đã làm').click()
    await expect.poll(() => document.querySelector('[id$=-note]')).toBeTruthy()
    document.querySelector('[id$=-note]')!.closest('form')!.requestSubmit()
    await expect.poll(shown).toMatch(/BT-2026-09-01 · 2\/4 bước/)
    expect(backend.documents.get(`${EQUIPMENT_RECORDS}/new`)).toMatchObject({ buocTiep: { danhgia: { ghiChu: '' } } })
  } finally {
    QlclBuoc.dong()
    equipment.length = 0
    modules.currentUser = null
  }
})
