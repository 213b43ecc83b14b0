// How the driver's answer to a hand-over reads: in the table, on a phone, in the Excel file.
import { LOAI, shortLatexNames } from '#records/weighings'
import { answerState, type HandoverRow } from '#sanluong/handovers/core/handover-day'
import { showDayTime, timeOf } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { companyTag } from '#utils/settings'

type Answer = NonNullable<HandoverRow['answer']>
/** "nước 812,5, dây 3": only what the driver has named. */
const received = ({ thucNhan = {} }: Answer) =>
  LOAI.filter((kind) => thucNhan[kind] != null)
    .map((kind) => `${shortLatexNames[kind].toLowerCase()} ${showNumber(thucNhan[kind])}`)
    .join(', ')
const driverOf = ({ driverName, driverEmail }: Answer) => driverName || driverEmail || ''
const signed = (answer: Answer) =>
  [driverOf(answer), timeOf(answer.kyLuc), answer.gps && 'có GPS'].filter(Boolean).join(' · ')

export interface ShownAnswer {
  text: string
  /** Says the rest: a hint in the table, a line of its own on a phone. */
  hint: string
  look: 'quiet' | 'ok' | 'warn' | 'bad'
}

export function shownAnswer(row: HandoverRow, unread: boolean): ShownAnswer {
  if (unread) return { text: '?', hint: 'Không tra được chữ ký tài xế', look: 'quiet' }
  const { answer } = row
  if (!answer)
    return {
      text: 'chờ',
      hint: 'Tài xế chưa ký nhận (hoặc xe chưa gắn tài khoản tài xế trong Danh mục xe)',
      look: 'quiet',
    }
  const state = answerState(row)
  if (state === 'again')
    return {
      text: '✎ ký lại',
      hint: `Điểm tiếp nhận đã sửa số sau khi tài xế ký — chờ tài xế ký lại. Lần ký trước: ${signed(answer)}`,
      look: 'warn',
    }
  if (state === 'lech')
    return {
      text: '⚠ lệch',
      hint: `Thực nhận: ${received(answer)} — Lý do: ${answer.lyDo ?? ''} — ${signed(answer)}`,
      look: 'bad',
    }
  return { text: `✓ ${timeOf(answer.kyLuc)}`, hint: signed(answer), look: answer.kyMuon ? 'warn' : 'ok' }
}

/** Confirmed as handed over, and with a difference. */
export function answerCounts(rows: readonly HandoverRow[]) {
  const count = (wanted: string) => rows.filter((row) => answerState(row) === wanted).length
  return { received: count('nhan'), different: count('lech') }
}

/** Status, driver, time, and what arrived in place of what was handed over. */
export function answerCells(row: HandoverRow, unread: boolean): [string, string, string, string] {
  if (unread) return ['Chưa tra được', '', '', '']
  const { answer } = row
  if (!answer) return ['Chờ', '', '', '']
  const state = answerState(row)
  const status = {
    again: 'Điểm tiếp nhận sửa sau khi ký — chờ ký lại',
    lech: 'Báo lệch',
    nhan: 'Đã nhận',
    none: '',
  }[state]
  const late = answer.kyMuon && state !== 'again' ? ' (ký muộn — sau khi nhà máy cân)' : ''
  const by = answer.kySo ? ` · ký số${companyTag} ${answer.kySo.maPhieu}` : ' · ký PIN'
  return [
    status + late + by,
    driverOf(answer),
    showDayTime(answer.kyLuc),
    answer.ketQua === 'lech' ? `${received(answer)} — ${answer.lyDo ?? ''}` : '',
  ]
}
