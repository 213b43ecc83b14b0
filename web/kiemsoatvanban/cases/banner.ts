// What has changed since the case's round before, above the results.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import type { Round, RoundDiff } from '#records/assessments'

/**
 * Kept between the call that sets it and the next drawing by comparisonBanner. The number may be a
 * string because an unknown round is shown as "?".
 */
let shown: { diff: RoundDiff; number: number | string } | undefined

/** A round without a change, or none, hides it. */
export function showComparisonBanner(previous?: Partial<Round>, round?: { diff: RoundDiff | null }) {
  // Without a round, or with a diff of null, this becomes undefined and the redraw takes the
  // banner away.
  shown = round?.diff ? { diff: round.diff, number: previous?.roundNumber ?? '?' } : undefined
  redraw()
}

const LOOKS = {
  up: { arrow: '⬆', text: 'text-success', box: 'alert alert-success' },
  down: { arrow: '⬇', text: 'text-danger', box: 'alert alert-danger' },
  same: { arrow: '↔', text: 'text-secondary', box: 'alert alert-secondary' },
}

export function comparisonBanner() {
  if (!shown) return nothing
  const { diff, number } = shown
  const { scoreDelta, fixedCount, improvedCount, remainingCount, newCount, prevScore } = diff
  // The first test catches both 0 and null, so an unscored comparison looks neutral and its points
  // are left out below. A delta of 20 gives "⬆ +20 điểm"; -5 brings its own minus sign.
  const { arrow, text, box } = LOOKS[!scoreDelta ? 'same' : scoreDelta > 0 ? 'up' : 'down']
  return html`<div class="${box} k-bar align-items-center m-0" id="comparisonBanner" role="status">
    ${scoreDelta === null ? nothing : html`<strong class=${text}>${arrow} ${scoreDelta > 0 ? '+' : ''}${scoreDelta} điểm</strong>`}
    <span>✅ ${fixedCount} đã sửa</span>
    ${improvedCount > 0 ? html`<span>📈 ${improvedCount} cải thiện</span>` : nothing}
    <span>⏳ ${remainingCount} còn lại</span>
    ${newCount > 0 ? html`<span>🆕 ${newCount} mới</span>` : nothing}
    <span class="text-secondary">So với lượt ${number}${prevScore === null ? '' : ` (${prevScore}/100)`}</span>
  </div>`
}
