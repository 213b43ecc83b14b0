// Assurance of test results.
import { assuranceTab } from '#src/chatluong/assurance/assurance-tab'

export const { view, open } = assuranceTab
