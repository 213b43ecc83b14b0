// `SanluongKLNT`: the sheet by which the company accepts a team's work of a month.
import { show } from '#components/screens'
import { joinHost, type MinutesHost } from '#sanluong/minutes/host'
import { addMonths, today } from '#utils/dates'
import { publish } from '#utils/modules'
import * as actions from './actions'
import { proposedMonth } from './core/sheet'
import { view } from './screen'
import { chooseMonth, loadMonth, readFormerTeams, monthSheet } from './state'

export const SanluongKLNT = {
  ...actions,
  /** Reads at every opening; what was typed stays. */
  async open({ el, ...context }: Partial<MinutesHost>) {
    joinHost(context)
    if (!el || !document.getElementById(el)) return
    if (!monthSheet.month) chooseMonth({ month: proposedMonth(today(), (month) => addMonths(month, -1)) })
    show(el, view)
    if (monthSheet.team) await loadMonth()
    else await readFormerTeams().catch((error: unknown) => console.warn('[KLNT] đội đã xóa:', error))
  },
}
publish({ SanluongKLNT })
