const POLICY = 'content-security-policy'

/** A page's markup as a worker keeps it: with its policy, which names the scripts that stand in it. */
export function keptMarkup(markup: string, served: Response) {
  const headers = new Headers({ 'content-type': 'text/html; charset=utf-8' })
  const policy = served.headers.get(POLICY)
  if (policy) headers.set(POLICY, policy)
  return new Response(markup, { headers })
}
