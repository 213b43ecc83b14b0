/*
 * Checks that the list's search finds a title by either code of its lot. CX 1 is stored with
 * VA12014, which lot VA12013 carries as an old code, so both codes must lead to it, while CX 2 is
 * found by its number. The lots are shared state and are emptied again at the end.
 */
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAND_TITLES } from '#records/land-titles'
import { LOS, refill } from '#sanluong/page'
import { SanluongSoDat } from './land-titles'
import { view } from './title-tab'

test('a title is found by the code that its lot has now, and by the one of its paper', async () => {
  const title = (soHieu: string, code: string) => ({ soHieu, loai: 'gcn', loCodes: [code], loKeys: [code] })
  await withBackend({ [`${LAND_TITLES}/1`]: title('CX 1', 'VA12014'), [`${LAND_TITLES}/2`]: title('CX 2', 'VA22014') })
  refill(LOS, [{ id: 'VA12013', idvc_danhmuc_lo: 'VA12013', maCu: ['VA12014'] }])
  await SanluongSoDat.load(true)
  const found = (text: string) => {
    render(view(), document.body)
    const search = document.querySelector<HTMLInputElement>('#soDatTim')!
    search.value = text
    search.dispatchEvent(new Event('input', { bubbles: true }))
    render(view(), document.body)
    return document.querySelector('#soDatRows')!.textContent!.match(/CX \d/g)
  }
  expect(['va12013', 'va12014', 'CX 2'].map(found)).toEqual([['CX 1'], ['CX 1'], ['CX 2']])
  refill(LOS, [])
})
