// What the traceability page says about itself to its modules; other pages have none of it.
declare module '#utils/modules' {
  interface Modules {
    /** True on the traceability page alone. */
    __isEudrApp: boolean
    /** The company's own gardens, or processing for a partner. */
    eudrMode: 'company' | 'toll'
    getEudrMode: () => 'company' | 'toll'
    /** The partner chosen in the header; empty: none. */
    getTollPartner: () => string
    /** The factory that the page shows now. */
    currentEudrFactory: string
    /** The factory chosen on the tool bar; empty: none. */
    getEudrFactory: () => string
    setEudrFactory: (factory: string) => void
  }
}

export {}
