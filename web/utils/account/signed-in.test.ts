import { expect, test } from 'vitest'
import { pageBehind, signInAddress } from './signed-in'

const at = (path: string) => new URL(path, 'https://suite.example') as unknown as Location
const back = (path: string) => pageBehind('an', ['index', 'ngan'], at(path))

test('the portal leads back to the page that was asked for, and nowhere else', () => {
  const label = '/ngan.html?id=A4&b=1#x'
  expect(back(signInAddress('', at(label)))).toBe(label)
  expect(back(signInAddress('an', at(label)))).toBe(label)
  expect(back(signInAddress('binh', at(label)))).toBeUndefined() // somebody else's page
  const elsewhere = ['//evil.example/ngan', 'https://evil.example/ngan', 'javascript:ngan', '\\\\evil.example/ngan']
  for (const next of [...elsewhere, 'https://[', '/', '/index', '/v0/b/x', ''])
    expect(back(`/?${new URLSearchParams({ next })}`), next).toBeUndefined()
})
