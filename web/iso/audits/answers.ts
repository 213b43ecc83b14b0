// The answers of an audit on their way to the store. They are kept on the device until they have arrived, and change
// nothing but their own questions: several people may answer at once.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { isOwner, planOf } from '#iso/page'
import { type AuditPlan, ISO_AUDIT_PLANS } from '#records/iso-audits'
import { db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { timeNow } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { type Answer, mayRun, RESULTS, unsentKey, withAnswers } from './core/audits'

const COMPLETED = 'Buổi đánh giá đã được hoàn tất ở nơi khác, không ghi thêm được.'

export interface Answers {
  readonly waiting: readonly Answer[]
  /** How saving goes, in words. */
  state: string
  failed: boolean
  give: (answer: Answer) => Promise<void>
  send: () => Promise<void>
  /** With everything that still waits. */
  complete: (conclusion: string) => Promise<void>
}

export function answersOf(planId: string): Answers {
  const key = unsentKey(me.id, planId)
  const waiting = deviceValue<Answer[]>(key) ?? []
  let sending: Promise<void> | undefined
  const keep = () => keepOnDevice(key, waiting.length ? waiting : undefined)

  async function store(sent: readonly Answer[], more: object) {
    const place = doc(db, ISO_AUDIT_PLANS, planId)
    const { items, refused } = await runTransaction(db, async (transaction) => {
      const plan = (await transaction.get(place)).data() as AuditPlan | undefined
      if (!plan) throw new Error('Kế hoạch đánh giá này đã bị xoá.')
      if (plan.status === 'completed') throw new Error(COMPLETED)
      if (!mayRun(plan, me.id, isOwner())) throw new Error('Chỉ người đánh giá được giao mới ghi kết quả.')
      const next = withAnswers(plan.checklist ?? [], sent)
      const written = { checklist: next.items, status: 'in_progress', updatedAt: serverTimestamp(), ...more }
      transaction.update(place, written)
      return next
    })
    for (const answer of sent) waiting.splice(waiting.indexOf(answer), 1)
    keep()
    // The list follows a moment later: meanwhile the dialog would show what stood there before.
    Object.assign(planOf(planId) ?? {}, { checklist: items })
    const told = refused.map(({ at }) => `Câu ${at + 1}: ${RESULTS[items[at]!.status as keyof typeof RESULTS] ?? '—'}`)
    if (told.length) showToast(`Máy khác đã trả lời trước, kết quả đó được giữ:\n${told.join('\n')}`, 'warning')
  }

  const answers: Answers = {
    waiting,
    state: '',
    failed: false,
    async give(answer) {
      // A second answer to the same question takes the place of one that has not left yet.
      const at = waiting.findIndex((one) => one.at === answer.at && one.field === answer.field)
      if (at >= 0 && !sending) waiting.splice(at, 1, { ...answer, before: waiting[at]!.before })
      else waiting.push(answer)
      keep()
      await answers.send()
    },
    async send() {
      while (sending) await sending
      if (!waiting.length) return
      if (globalThis.navigator?.onLine === false) {
        answers.state = 'Không có mạng: câu trả lời được giữ trên máy này.'
        answers.failed = true
        return redraw()
      }
      answers.state = 'Đang lưu…'
      answers.failed = false
      redraw()
      sending = store([...waiting], {}).then(
        () => void (answers.state = `Đã lưu ${timeNow()}`),
        (error: unknown) => {
          answers.state = `Không lưu được: ${reasonOf(error)}`
          answers.failed = true
        },
      )
      await sending
      sending = undefined
      redraw()
    },
    async complete(conclusion) {
      while (sending) await sending
      const done = { status: 'completed', completedAt: serverTimestamp(), completedBy: me.id }
      await store([...waiting], { conclusion, ...done })
    },
  }
  return answers
}
