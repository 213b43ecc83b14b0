import { expect, test } from 'vitest'
import { drawNow, show } from '#components/screens'
import { emptyConfig } from '#sanluong/fertiliser/config'
import { programme } from '#sanluong/fertiliser/programme'
import { view } from './dl'

test('doses that are typed for the next year are still there after a look at this one', () => {
  const dose = { vc: 'KD' as const, cocau: 'VC', namTrong: '', l1: [70, 130, 70, 0], l2: [0, 0, 0, 0] }
  const years = [2026, 2027].map((nam) => ({ nam, loaded: nam, cfg: { ...emptyConfig(nam), dinhLuong: [dose] } }))
  const doseIn = (nam: number) => {
    document.body.innerHTML = '<div id="sheet"></div>' // the year that is read takes the old one's fields away
    Object.assign(programme, years[nam - 2026])
    show('sheet', view)
    drawNow()
    return document.querySelector<HTMLInputElement>('[aria-label="Lần 1 U"]')!
  }
  const field = doseIn(2027)
  field.value = '75'
  field.dispatchEvent(new Event('change', { bubbles: true }))
  expect(doseIn(2026).value).toBe('70')
  expect(doseIn(2027).value).toBe('75')
})
