// Goes into a bare page, so that a test can speak to the documents as pages do.
import { runSuite } from '#backend/documents/sdk-suite'
import * as sdk from '#utils/db'

const page = { sdk, runSuite }
Object.assign(globalThis, { page })

export type SdkWindow = typeof page
