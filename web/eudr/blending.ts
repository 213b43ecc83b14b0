// Blending tanks and storage compartments: which trucks went into them. The same board stands on the traceability page
// and on the factory page.
import { publish } from '#utils/modules'
import { store } from './blending/store'

export const EudrBlending = { ...store }

publish({ EudrBlending })
declare module '#utils/modules' {
  interface Modules {
    EudrBlending: typeof EudrBlending
  }
}
