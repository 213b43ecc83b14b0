// What was packed into the slots of a delivery becomes containers: the drafts are looked through, doubts asked, all stored at once.
import { askOnce } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { CONTAINER_FIELDS } from '#records/containers'
import type { Instruction } from '#records/orders'
import { EudrChannels } from '#eudr/channels'
import { linesOf, unitsOf, unitWeight } from '#eudr/containers/core/shipped'
import { lotBook, lotById } from '#eudr/lots/lot-store'
import { EudrAccess } from '#eudr/access'
import { deliverySettled } from '#eudr/settled'
import { orderBook } from '#eudr/orders/contract-store'
import { today } from '#utils/dates'
import { codeIn } from '#utils/documents/declared'
import { round } from '#utils/numbers'
import { withoutSettled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import { reasonOf } from '#utils/reason'
import { lotCompliance, readScreeningAnew, readSources, whyNot } from './container-compliance'
import { uncertified } from './certified-lots'
import { doubtsOf } from './container-doubts'
import { containerStore } from './container-store'
import { type ContainerJob, writeContainers } from './container-write'
import { failedPacked } from './failed-lots'
import {
  formChannel,
  isDraftChanged,
  declaredFault,
  type Draft,
  form,
  instructionNow,
  isLatex,
  isRefused,
  keepDraft,
  unitWord,
} from './container-form'

function jobOf(draft: Draft, instruction: Instruction): ContainerJob & { bad: string[] } {
  const bad: string[] = []
  let tollPartnerId = ''
  let origin: 'company' | 'toll' = 'company'
  const lotEntries = [...draft.entries].flatMap(([lotId, units]) => {
    const lot = lotById(lotId)
    if (!(units > 0)) return []
    if (!lot || !lotCompliance(lot).ok) bad.push(lot?.code || lotId)
    if (lot?.tollPartnerId || lot?.origin === 'toll') {
      origin = 'toll'
      tollPartnerId = lot.tollPartnerId ?? ''
    }
    const weight = round(units * (lot ? unitWeight(lot) : 0), 2)
    return [{ lotId, bales: units, weight, partial: !!lot && units < unitsOf(lot) }]
  })
  const channel = formChannel()
  const before = draft.saved
  const sum = (of: 'bales' | 'weight') => lotEntries.reduce((total, one) => total + one[of], 0)
  const data = {
    containerCode: codeIn(CONTAINER_FIELDS, 'containerCode', draft.code, before?.containerCode),
    sealCode: draft.seal.trim(),
    containerNo: draft.contNo.trim().toUpperCase(),
    billNo: draft.bill.trim().toUpperCase(),
    destination: draft.dest.trim(),
    status: draft.status,
    lotEntries,
    lotIds: lotEntries.map(({ lotId }) => lotId),
    totalBales: sum('bales'),
    totalWeight: round(sum('weight'), 2),
    diId: instruction.id,
    contSeq: draft.seq,
    orderId: instruction.orderId ?? '',
    orderCode: instruction.orderCode ?? '',
    origin,
    tollPartnerId,
    channel,
    publicTraceGeo: EudrChannels.profile(channel).publicTraceGeo !== false,
    compliance: { ok: !bad.length, badCount: bad.length },
    date: before?.date || today(),
  }
  return {
    id: draft.id,
    before,
    bad,
    data: draft.settled && before ? { ...before, ...withoutSettled(data, before, draft.settled) } : data,
  }
}

/** Of the first of them: the person may mend it, and the others with it. */
function reasons(refused: readonly Pick<ContainerJob, 'data'>[]) {
  const lots = refused.flatMap(({ data }) => linesOf(data, lotById).flatMap(({ lotId }) => lotById(lotId) ?? []))
  const first = lots.find((lot) => whyNot(lot))
  return first ? ` Lô ${first.code}: ${whyNot(first)}.` : ''
}

/** Answers what is wrong, or undefined when all is saved. */
export async function saveContainers(): Promise<string | undefined> {
  const { saved, settled } = form!.open
  const instruction = instructionNow() ?? (saved && settled && { ...saved, id: saved.diId ?? '', status: undefined })
  if (!instruction) return 'Chọn chỉ thị giao hàng trước khi lưu container.'
  keepDraft()
  const drafts = [...form!.drafts.values()].filter(isDraftChanged)
  if (!drafts.length) return saved ? 'Không có gì thay đổi.' : 'Chưa chọn lô nào cho container.'
  if (drafts.some(({ code }) => !code.trim())) return 'Chưa nhập mã container.'
  for (const draft of drafts)
    for (const [id, text] of draft.typed)
      if (isRefused(draft, id)) return `Lô ${lotById(id)?.code ?? id}: “${text}” không phải là số ${unitWord()} nguyên.`
  if (!EudrAccess.guard(drafts.some(({ saved }) => !saved) ? 'containers:create' : 'containers:edit'))
    return 'Bạn không có quyền lưu container.'
  try {
    const declared = await settledNow(deliverySettled, { diId: instruction.id })
    if (declared && drafts.some(({ settled }) => !settled)) return declaredFault(declared.by)
    await lotBook.refresh() // the factory may have corrected their tanks while the form was open
    const picked = drafts.flatMap(({ entries }) => [...entries.keys()].flatMap((id) => lotById(id) ?? []))
    await readScreeningAnew(picked)
    await readSources(picked)
  } catch (error) {
    return reasonOf(error)
  }
  const jobs = drafts.map((draft) => jobOf(draft, instruction))
  if (EudrChannels.profile(formChannel()).blockNonCompliant) {
    const refused = jobs.filter(({ bad, id }) => bad.length && !drafts.some((one) => one.id === id && one.settled))
    if (refused.length)
      return `Kênh này chặn container có lô chưa đủ điều kiện EUDR: ${refused
        .map(({ data, bad }) => `${data.containerCode} (lô ${bad.join(', ')})`)
        .join('; ')}. Bỏ các lô đó rồi lưu lại.${reasons(refused)}`
  }
  const packed = jobs.filter(({ id }) => !drafts.some((one) => one.id === id && one.settled))
  const most = (!isLatex() && form!.plan?.bpc) || Infinity // latex goes in bags and tanks of other sizes than planned
  const doubts = doubtsOf(jobs, { packed, instruction, most, unit: unitWord() })
  try {
    // Goods are mostly declared before they leave.
    doubts.push(...(await failedPacked(jobs)), ...(await uncertified(jobs, instructionNow()?.diCode)))
  } catch (error) {
    return reasonOf(error)
  }
  if (!(await askOnce(doubts, form!))) return 'Xem lại container này rồi lưu lại.'
  try {
    await writeContainers(jobs)
  } catch (error) {
    await containerStore.lamTuoi() // the rows say what is left now
    redraw()
    return reasonOf(error)
  }
  showToast(`Đã lưu ${jobs.map(({ data }) => data.containerCode).join(', ')}`, 'success')
  await containerStore.lamTuoi()
  void Promise.all([lotBook.refresh(), orderBook.refresh()]).then(redraw) // the server has told lots and contracts
  redraw()
  return undefined
}
