// The options of a form's select, from labels by their codes.

/** What another edition has stored and this one does not know stays a choice: saving the form must not change it. */
export function optionsOf(labels: Record<string, string>, stored?: unknown) {
  const known = Object.entries(labels).map(([gt, nhan]) => ({ gt, nhan }))
  return typeof stored === 'string' && stored && !(stored in labels) ? [...known, { gt: stored, nhan: stored }] : known
}
