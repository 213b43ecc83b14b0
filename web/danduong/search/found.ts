// The list below the search field, and the field's text.
import { redraw } from '#components/screens'
import type { SearchResult } from './results'

interface Found {
  head?: unknown
  /** What is shown, by its place in the list. */
  results: SearchResult[]
  /** So many further ones are not. */
  more: number
}
let _lastLotMatches: Found | undefined
export const foundLots = () => _lastLotMatches

export function showResults(list: Found | undefined) {
  _lastLotMatches = list
  document.getElementById('searchResults')?.scrollTo?.(0, 0)
  redraw()
}
export const hideResults = () => showResults(undefined)

export const searchInput = () => document.getElementById('searchInput') as HTMLInputElement | null
export function writeSearch(text: string) {
  const input = searchInput()
  if (input) input.value = text
}
