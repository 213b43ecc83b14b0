/*
 * Runs the assistant in a page against a test backend and checks what outlives a change of person,
 * a reload and a drag of its button. The first test goes the whole way, from `startAssistant`
 * through questions to two further sign-ins. The others call single parts directly: the state
 * functions, `keoTha` and `datViTri`. They share one `chat`, one document and the browser's
 * storage, so what a test leaves there can reach the next.
 */
import { signInWithEmailAndPassword } from 'firebase/auth'
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { auth } from '#utils/server/backend'
import { modules, publish } from '#utils/modules'
import { datViTri, keoTha } from './button'
import { readConversation, keepInput, CONVERSATION_KEY, INPUT_KEY, resetState, chat } from './state'
import { startAssistant } from './start'

const find = <Type extends Element = HTMLElement>(selector: string) => document.querySelector<Type>(selector)
/**
 * One fixed pointer id, because `keoTha` ignores moves and releases whose id is not that of the
 * press.
 */
const press = (type: string, x: number, y: number) =>
  new PointerEvent(type, { pointerId: 1, pointerType: 'touch', clientX: x, clientY: y, bubbles: true })

/**
 * Does nothing until a test starts the assistant, since `afterEach` also runs after tests that
 * never do.
 */
let stop = () => {}
afterEach(() => {
  stop() // later tests sign in as others
  publish({ HoiAI: undefined })
})

test('the next person at this page sees nothing of the one before, not even an answer that comes late', async () => {
  const backend = await withBackend({
    'categoryPositions/truong-phong': { name: 'Trưởng phòng', level: 3 },
    'categoryPersonnel/other': { hoTen: 'Người khác', position: 'truong-phong', status: 'active', role: 'user' },
    'categoryPersonnel/clerk': { hoTen: 'Nhân viên', status: 'active', role: 'user' },
  })
  const signIn = async (uid: string) => {
    const [email, password] = [`${uid}@test.example`, 'another password']
    if (!backend.identity.getUser(uid)) await backend.identity.createUser({ uid, email, password, claims: {} })
    await signInWithEmailAndPassword(auth, email, password)
  }
  stop = startAssistant()
  await vi.waitFor(() => expect(find('.hoiai-nut')).toBeTruthy())
  modules.HoiAI!.hoiNgay('Có việc gì cần xử lý không?')
  await vi.waitFor(() => expect(find('.hoiai-ds')?.textContent).toContain('Không có việc nào cần xử lý.'))
  await vi.waitFor(() => expect(chat.questionsLeft).toBe(49))
  expect(sessionStorage.getItem(CONVERSATION_KEY)).toContain('Có việc gì')

  // Two things that could leak: a draft, and a question still without its answer when the next
  // person signs in.
  keepInput('Lương của tôi')
  modules.HoiAI!.hoiNgay('Lương của giám đốc?')
  const gone = vi.fn()
  // Listens before the sign-in, or the event could pass unheard.
  document.addEventListener('hoiai:doinguoi', gone, { once: true })
  await signIn('other')
  await vi.waitFor(() => expect(gone).toHaveBeenCalled())
  await vi.waitFor(() => expect(chat.access?.ten).toBe('Người khác'))
  // A plain wait, because the right outcome is that nothing happens: `waitFor` would pass at once,
  // before the late answer.
  await new Promise((done) => setTimeout(done, 1000)) // the answer to the first person arrives
  modules.HoiAI!.hoiNgay('Sản lượng hôm qua?')
  await vi.waitFor(() => expect(chat.isBusy).toBe(false))
  // The pattern covers both questions and the draft. It heeds case and accents, so the new
  // question's "lượng" does not match "Lương".
  expect(chat.entries.map(({ noi }) => noi).join()).not.toMatch(/việc gì|Lương/)
  expect(`${sessionStorage.getItem(CONVERSATION_KEY)} ${sessionStorage.getItem(INPUT_KEY)}`).not.toMatch(
    /việc gì|Lương/,
  )

  await signIn('clerk') // the assistant is not for him
  await vi.waitFor(() => expect(find('.hoiai-nut')).toBeNull())
  // The button may vanish before the check of this person is through; the stored entry that names
  // him has to be there before the last look.
  await vi.waitFor(() => expect(sessionStorage.getItem('hoiai_kiem_v2')).toContain('clerk'))
  expect([find('.hoiai-khung'), sessionStorage.getItem(CONVERSATION_KEY)]).toEqual([null, null])
})

test('a reload takes neither what is typed nor a question that waits', () => {
  keepInput('Đội Veloa')
  // The null and the entry without words must be dropped; the question without an answer gets the
  // notice of a broken connection.
  sessionStorage.setItem(
    CONVERSATION_KEY,
    JSON.stringify([null, { vai: 'assistant' }, { vai: 'user', noi: 'Sản lượng?' }]),
  )
  resetState()
  readConversation()
  expect([chat.input, chat.entries.map(({ noi }) => noi)]).toEqual([
    'Đội Veloa',
    ['Sản lượng?', 'Mất kết nối giữa chừng — anh/chị hỏi lại giúp.'],
  ])
  sessionStorage.clear()
  resetState()
})

// The limit is 6 px, both directions added without their signs: 3 + 2 = 5 is a tap, 4 + 2 = 6 and
// 0 + 6 = 6 are drags.
test.each([
  [3, 2, 1],
  [4, 2, 0],
  [0, -6, 0],
])('a press that moves %i and %i px is a tap %i times', (right, down, taps) => {
  const button = document.body.appendChild(document.createElement('button'))
  // Capture throws for a pointer that the browser does not know, as with these made-up events.
  button.setPointerCapture = () => {}
  const tap = vi.fn()
  keoTha(button, tap)
  button.dispatchEvent(press('pointerdown', 100, 100))
  button.dispatchEvent(press('pointermove', 100 + right, 100 + down))
  button.dispatchEvent(press('pointerup', 100 + right, 100 + down))
  expect(tap).not.toHaveBeenCalled() // else the click would hit what the tap has opened
  // `detail` 1 marks a click by pointer; with 0, as from a key, it would count as a tap even after
  // a drag.
  button.dispatchEvent(new MouseEvent('click', { detail: 1 }))
  expect(tap).toHaveBeenCalledTimes(taps)
  expect(!!localStorage.getItem('hoiai_vitri_v1')).toBe(!taps)
  localStorage.clear()
})

test('the button covers no row: it stands in the top bar until the person puts it elsewhere', () => {
  document.body.innerHTML = '<header class="k-top" hidden></header><header class="k-top"></header>'
  const [hidden, bar] = document.querySelectorAll('header')
  // The hidden bar comes first in the page, so the button lands in the second only if bars without
  // boxes are passed over.
  hidden!.getClientRects = () => [] as unknown as DOMRectList
  bar!.getClientRects = () => [{}] as unknown as DOMRectList
  const button = document.createElement('button')
  datViTri(button, undefined)
  expect(button.parentElement).toBe(bar)
  datViTri(button, { x: 0.5, y: 0.5 })
  expect(button.parentElement).toBe(document.body)
  document.body.innerHTML = ''
})
