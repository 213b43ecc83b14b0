// Yield, the assignment ledger and the cycle start, for the tabs that call them by name.
import '#sanluong/panels/assign'
import '#sanluong/yield/cycle-start'
import '#sanluong/yield/lot-yield'
import '#sanluong/yield/yield'
import { latexSourceOf, NGUON_LABEL } from '#sanluong/workers/core/latex-sources'
import { later, publish } from '#utils/modules'

publish(later(() => import('#sanluong/yield/yield-plans'), 'initKhSl', 'initKhTm'))
publish(later(() => import('#sanluong/yield/returned-rubber'), 'initQuiTra'))
publish({ _wgNguon: latexSourceOf, NGUON_LABEL })
