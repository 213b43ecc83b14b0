/*
 * Drives both plan cards through their drawn fields and then looks at the stored document. One
 * document goes through a refused entry, an emptied figure, a write by somebody else, two saves
 * and the removal of the last team's figures. Each step starts from what the one before left, so
 * their order matters.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { publish } from '#utils/modules'
import { thisMonth } from '#utils/dates'
import { DOIS, ENDED_TEAMS, refill } from '#sanluong/page'
import { initKhSl, initKhTm, splitPurchasePlan, saveYieldPlan, savePurchasePlan, splitEvenly } from './yield-plans'

test('a plan of a year takes what was changed in the form, and leaves the other plan and other people’s figures alone', async () => {
  const year = thisMonth().slice(0, 4)
  const { documents, settled } = await withBackend({
    [`sanluong_kehoach_sl/${year}`]: {
      doi: { J: { khNam: 5000 }, K: { khNam: 7000, khThang: 600 } },
      thuMua: { khNamTan: 12, khThangTan: { 1: 3 } },
    },
  })
  publish({ currentUser: { id: 'tester', role: 'admin' } })
  refill(DOIS, [{ id: 'J', idphongban: 'J', ten_doi: 'Jalvo' }])
  // K is only among the ended teams, so its row can come from nothing but the stored plan.
  refill(ENDED_TEAMS, [{ idphongban: 'K', ten_doi: 'Kirva' }])
  document.body.innerHTML = '<div id="khSlCard"></div>'
  await Promise.all([initKhSl(), initKhTm()])
  drawNow()
  const type = (label: string, text: string) => {
    const field = document.querySelector<HTMLInputElement>(label)!
    field.value = text
    field.dispatchEvent(new Event('change'))
  }

  type('[aria-label="Kế hoạch năm của Jalvo"]', '5o00')
  const save = [...document.querySelectorAll('button')].find((one) => one.textContent!.includes('Lưu kế hoạch'))!
  save.click() // refused: that is no number
  expect(save.disabled).toBe(false)
  expect(documents.get(`sanluong_kehoach_sl/${year}`)).toMatchObject({ doi: { J: { khNam: 5000 } } })
  // An emptied field is a change too: it has to hold back leaving the page, and later remove the
  // figure.
  type('[aria-label="Kế hoạch năm của Jalvo"]', '')
  const reload = new Event('beforeunload', { cancelable: true })
  globalThis.dispatchEvent(reload)
  expect(reload.defaultPrevented).toBe(true)
  // Written after the form was read. The save that follows must keep 7500 and 9, though the form
  // still holds 7000 and no group figure.
  documents.commit([
    { set: `sanluong_kehoach_sl/${year}`, data: { khTapDoan: 9, doi: { K: { khNam: 7500 } } }, merge: true },
  ])
  await saveYieldPlan()
  type('#khTmNam', '100')
  splitPurchasePlan()
  await savePurchasePlan()
  const saved = documents.get<{ thuMua: object }>(`sanluong_kehoach_sl/${year}`)
  // 100 / 12 is cut to 8.33; eleven of them make 91.63, and December takes the remaining 8.37.
  expect(saved).toMatchObject({
    year: +year,
    khTapDoan: 9,
    thuMua: { khNamTan: 100, khThangTan: { 1: 8.33, 12: 8.37 } },
  })
  // Compares `doi` exactly, whereas `toMatchObject` would also pass with J still in it.
  expect(saved).toHaveProperty('doi', { K: { khNam: 7500, khThang: 600 } })
  expect(splitEvenly(1.2)).toEqual(Array.from({ length: 12 }, () => 0.1))

  drawNow()
  // With both figures gone K has nothing left to store, so the team itself must vanish.
  type('[aria-label="Kế hoạch năm của Kirva (đã xóa)"]', '')
  type('[aria-label="Kế hoạch tháng của Kirva (đã xóa)"]', '')
  await saveYieldPlan()
  expect(documents.get(`sanluong_kehoach_sl/${year}`)).toHaveProperty('doi', {})

  await settled()
  // The lists and the user are shared by the modules, so they are emptied for whatever runs next.
  refill(DOIS, [])
  refill(ENDED_TEAMS, [])
  publish({ currentUser: undefined })
})
