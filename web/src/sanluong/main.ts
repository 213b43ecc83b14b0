import '#utils/console-gate'
import { traceIfAsked } from '#utils/trace-switch'
import '#utils/read-only-guard'
import { toastRules } from '#components/toast'
import { startFrame } from './frame'
import { startSession } from './start'

toastRules({ single: true, ms: { success: 4200, info: 4200, warning: 6000, error: 6000 } })
startFrame(import.meta.glob(['./tabs/*.ts', '!**/*.test.ts']))
await traceIfAsked(() => import('#utils/perf-trace'))
startSession()
