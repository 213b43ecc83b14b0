// What the last checks of the register found; it stays until the next ones.
import type { LegalEntry } from '#kiemsoatvanban/page'
import type { Alert } from './core/alerts'
import type { Finding, ReplacementResult, ReverseFinding } from './core/findings'

export interface Progress {
  /** 1: laws in force; 2: laws marked as out of force; 3: their replacements. */
  step: 1 | 2 | 3
  /** From 1, within the step. */
  group: number
  groups: number
  /** Of both steps together. */
  done: number
  total: number
  numbers: string[]
}

export const updates = {
  /** In place of the register's list. */
  shown: false,
  running: false,
  progress: null as Progress | null,
  /** A run has ended, or at least begun to find something. */
  checked: false,
  alerts: [] as Alert[],
  findings: [] as Finding[],
  reverseUpdates: [] as ReverseFinding[],
  /** Nobody knows about these: the AI failed, or left them out. */
  unanswered: [] as LegalEntry[],
  filter: 'all',
  searched: false,
  /** Actions that were taken on what is shown. */
  done: new Set<string>(),
}

/** Of the last search; `saveAllReplacements` writes them. */
export const replacementResults: ReplacementResult[] = []
