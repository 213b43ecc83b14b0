// What tabs call by page-wide names from their first moment on. It is loaded while the rights are read.
import '#sanxuat/audit'
import '#sanxuat/given-names'
import '#sanxuat/labels'
import { loadOverrides } from '#sanxuat/standards'
import '#sanxuat/stages'
import '#sanxuat/time-masks'
import './finished-lots'
import './process-chain'
import { redraw } from '#components/screens'

loadOverrides().then(redraw, (error: Error) => console.warn('[TCCS]', error.message))
