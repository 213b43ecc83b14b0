// Yield, the assignment ledger and the cycle start, for the tabs that call them by name.
import '#sanluong/assign'
import '#sanluong/cycle-start'
import '#sanluong/lot-yield'
import '#sanluong/yield'
import { _wgNguon, NGUON_LABEL } from '#sanluong/core/latex-sources'
import { later, publish } from '#utils/modules'

publish(later(() => import('#sanluong/plans'), 'initKhSl', 'initKhTm', 'initQuiTra'))
publish({ _wgNguon, NGUON_LABEL })
