/*
 * Checks the page's texts for sizes, dates, escaped markup and progress at their edges, each row
 * holding a computed result and the expected one.
 */
import { expect, test } from 'vitest'
import { percentDone, showElapsed } from '#kiemsoatvanban/analysis-progress'
import { vietnamDay, convertDatesInText, escapeAttr, escapeHtml, formatDateVN, formatFileSize } from './format'

// 18:30 UTC is 01:30 of the next day in Vietnam, hence the new year; 605,400 ms are 605 whole
// seconds, or 10:05.
test.each([
  [formatFileSize(1023), '1023 B'],
  [formatFileSize(1024), '1.0 KB'],
  [formatFileSize(1048576), '1.0 MB'],
  [formatDateVN(''), '—'],
  [formatDateVN('2024-3'), '2024-3'],
  [formatDateVN('2024-03-15'), '15/03/2024'],
  [convertDatesInText('từ 2024-01-05 đến 2024-12-31'), 'từ 05/01/2024 đến 31/12/2024'],
  [vietnamDay('2025-12-31T18:30:00Z'), '2026-01-01'],
  [escapeHtml(`<a b="'">\n&`), `&lt;a b=&quot;'&quot;&gt;<br>&amp;`],
  [escapeAttr(undefined), ''],
  [percentDone([{ status: 'done' }, { status: 'active' }, { status: 'pending' }, { status: 'error' }]), 38],
  [showElapsed(605_400), '10:05'],
])('%s', (got, expected) => expect(got).toBe(expected))
