// Rights of the IT console: the page and the access rules of the back end ask the same questions.
import type { AppRights } from '#records/personnel'

export const APP = 'itam'

/** What everybody may who is let in while roles do not decide. */
export const LEGACY_VIEW = ['device:view', 'dashboard:view', 'report:view', 'report:export']

/** The departments to which somebody's rights are limited; null for no limit. */
export function departmentLimit(scopes: AppRights['scopes']): string[] | null {
  const named = scopes?.departments ?? []
  return !named.length || named.includes('*') ? null : named
}
