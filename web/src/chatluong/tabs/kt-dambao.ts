// Assurance of test results.
import '#src/chatluong/assurance/assurance-module'
import { assuranceTab } from '#src/chatluong/register-frame/registers'

export const { view, open } = assuranceTab
