// What tabs call by page-wide names from their first moment on. It is loaded while the person is being recognised.
import '#sanxuat/audit'
import '#sanxuat/given-names'
import '#sanxuat/labels'
import { loadFactoryManagers } from '#sanxuat/organisation'
import { followOverrides, loadOverrides } from '#sanxuat/standards'
import '#sanxuat/stages'
import '#sanxuat/time-masks'
import '#sanxuat/lots/ways-to-lots'
import { redraw } from '#components/screens'

export const readOverrides = () => loadOverrides().then(redraw, (error: Error) => console.warn('[TCCS]', error.message))
export const followStandards = () => followOverrides(redraw)
export { loadFactoryManagers }
