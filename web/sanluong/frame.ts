// The page's frame as the screens in its tabs know it. `src/sanluong/frame` draws it and carries out what is asked here.
export type PageMode = 'sanluong' | 'nhansu'

export const frame = {
  /** Nothing is shown before the person and the rights are known. */
  known: false,
  mode: undefined as PageMode | undefined,
  /** All that the page reads at its start has come, or failed. */
  dataReady: false,
  /** Settles when what this tab rests on is there, without one: when everything is. Undefined once nothing is missing. */
  readyFor: (_tab?: string): Promise<unknown> | undefined => undefined,
  mayGiamSat: false,
  tab: 'map',
  hrTab: 'workers',
  /** Reads the catalogs again that could not be read. */
  retry: () => {},
  switchTab: async (_key: string) => false,
  callTab: async (_tab: string, _name: string, ..._args: unknown[]): Promise<unknown> => undefined,
}

/** Opens a sub-tab and its group; false when the page has none of that name for this person. */
export const switchTab = (key: string) => frame.switchTab(key)

/** Calls what a tab's file publishes under this name, also before the tab was ever opened. */
export const callTab = (tab: string, name: string, ...args: unknown[]) => frame.callTab(tab, name, ...args)
