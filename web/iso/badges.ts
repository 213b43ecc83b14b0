// Small marks of documents: standards, level, status.
import { html, nothing } from 'lit-html'
import type { DocumentStatus } from '#records/iso-documents'
import { LEVEL_LABELS, STANDARD_LABELS, STATUS_LABELS, STATUS_LOOKS } from './constants'
import { isForAll } from './names'

/** None for a document that stands for all of them, as most do. */
export const renderStandardsBadges = (codes: readonly string[]) =>
  isForAll(codes)
    ? nothing
    : codes.map(
        (code) =>
          html`<span class="badge text-bg-light border std-badge" data-std=${code}
            >${(STANDARD_LABELS[code] ?? code).replace('ISO ', '')}</span
          > `,
      )

export const renderLevelBadge = (level: number) =>
  level
    ? html`<span class="badge text-bg-light border" title=${LEVEL_LABELS[level] ?? ''}>Cấp ${level}</span>`
    : nothing

export const statusBadge = (status: DocumentStatus | undefined) =>
  html`<span class=${STATUS_LOOKS[status ?? 'draft'] ?? 'k-st'}>${STATUS_LABELS[status ?? 'draft'] ?? status}</span>`
