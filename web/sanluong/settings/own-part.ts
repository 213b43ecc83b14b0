// What two people may change in one record at the same time: a form writes only what was changed in it.

/**
 * Fields that belong together: whole, where one of them differs from what the form first showed; else nothing, so that
 * they stay as others have made them since. A new record has shown nothing.
 */
export const changedPart = <Part extends object>(part: Part, shown: object | undefined): Partial<Part> =>
  !shown || Object.entries(part).some(([name, value]) => (shown as Record<string, unknown>)[name] !== value) ? part : {}
