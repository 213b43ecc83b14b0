// How wide the screen is, for those who draw views; these themselves ask `narrow`.
interface Screen {
  readonly matches: boolean
  addEventListener?: MediaQueryList['addEventListener']
}

/** None where only rules run. */
export const screenUpTo = (width: string): Screen =>
  globalThis.matchMedia?.(`(max-width: ${width})`) ?? { matches: false }

export const phoneScreen = screenUpTo('767.98px')
