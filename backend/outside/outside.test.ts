// The hosted forms: what leaves this machine, and what becomes of refusals.
import { generateKeyPairSync } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { askAi } from './ai'
import { sendPush } from './push'
import { signingService } from './signing'

afterEach(() => {
  vi.unstubAllEnvs()
})

type Answer = [status: number, body: object]
/** Answers instead of the internet, and notes what was asked. */
function outside(answer: (url: URL) => Answer) {
  const asked: { url: URL; headers: Headers; body: any }[] = []
  vi.stubGlobal('fetch', async (address: string | URL, init: RequestInit = {}) => {
    const url = new URL(address)
    const body = typeof init.body === 'string' ? JSON.parse(init.body) : init.body
    asked.push({ url, headers: new Headers(init.headers), body })
    const [status, sent] = answer(url)
    return Response.json(sent, { status })
  })
  return asked
}

test('the hosted model gets text, files and limits, and an overload keeps its name', async () => {
  vi.stubEnv('AI_KEY', 'the key')
  const content = { parts: [{ text: 'thinking', thought: true }, { text: '{"a"' }, { text: ':1}' }] }
  const asked = outside(() => [200, { candidates: [{ content, finishReason: 'MAX_TOKENS' }], modelVersion: 'm-2' }])
  const files = [{ mimeType: 'application/pdf', base64: 'AAAA' }]
  const request = {
    app: 'vpp',
    system: 'Đọc',
    textShared: 'chung',
    text: 'riêng',
    files,
    json: true,
    thinkingBudget: 0,
  }
  expect(await askAi(request)).toEqual({ text: '{"a":1}', finishReason: 'MAX_TOKENS', model: 'm-2' })
  expect(asked[0]!.headers.get('x-goog-api-key')).toBe('the key')
  // Instructions stand apart from what people wrote, which nobody can end by what he writes.
  const told = asked[0]!.body.systemInstruction.parts[0].text as string
  const [mark] = /\[dữ liệu \w{16}\]/.exec(told)!
  expect(told).toMatch(/^Đọc\n/)
  expect(asked[0]!.body).toMatchObject({
    contents: [
      {
        parts: [
          { text: `${mark}\nchung\n${mark}` },
          { text: `${mark}\nriêng\n${mark}` },
          { inlineData: { mimeType: 'application/pdf', data: 'AAAA' } },
        ],
      },
    ],
    generationConfig: { responseMimeType: 'application/json', thinkingConfig: { thinkingBudget: 0 } },
  })
  outside(() => [429, { error: { status: 'RESOURCE_EXHAUSTED', message: 'quota' } }])
  await expect(askAi(request)).rejects.toMatchObject({ status: 429, message: '429 RESOURCE_EXHAUSTED quota' })
})

test('the signing relay adds the credentials and hands the answer back as it is', async () => {
  vi.stubEnv('SIGNING_KEY', 'key')
  vi.stubEnv('SIGNING_PASSWORD', 'secret')
  vi.stubEnv('SIGNING_HOSTS', 'asia-southeast1-ky.example')
  const endpoint = 'https://us-central1-ky.example/openApiSign'
  const backend = await withBackend({ 'appConfig/openApiSign': { endpoint, clientUsername: 'dorvan' } })
  const asked = outside(() => [403, { code: 'SIGN_METHOD_DISABLED' }])
  const service = signingService(backend, '')
  const refused = { status: 403, answer: { code: 'SIGN_METHOD_DISABLED' } }
  expect(await service.ask('openApiSign', { fileName: 'a.pdf' })).toEqual(refused)
  await service.ask('openApiSignStatus', { jobId: 'j1' })
  expect(asked[0]!.url.href).toBe('https://asia-southeast1-ky.example/openApiSign')
  expect(asked[0]!.body).toEqual({ fileName: 'a.pdf', clientUsername: 'dorvan', clientPassword: 'secret' })
  expect(asked[1]!.url.pathname).toBe('/openApiSignStatus')
  expect(Object.fromEntries(asked[1]!.url.searchParams)).toMatchObject({ jobId: 'j1', clientUsername: 'dorvan' })
  expect(asked[1]!.url.href).not.toContain('secret')
  backend.documents.update('appConfig/openApiSign', { endpoint: 'https://his.example/openApiSign' })
  expect(await signingService(backend, '').ask('openApiSign', {})).toMatchObject({ status: 403 })
  expect(asked).toHaveLength(2)
})

test('push reaches every device of a person; one that has gone is forgotten', async () => {
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
  const file = join(tmpdir(), `push-${process.pid}.json`)
  const private_key = privateKey.export({ type: 'pkcs8', format: 'pem' })
  const account = { project_id: 'p', client_email: 'a@p', private_key, token_uri: 'https://token.example/' }
  writeFileSync(file, JSON.stringify(account))
  vi.stubEnv('PUSH_ACCOUNT', file)
  const backend = await withBackend({
    'user_fcm_tokens/lan': { token: 'new' },
    'fcm_tokens/lan': { tokens: ['old', 'new'] },
    'fcm_tokens/odd': { tokens: 7 },
    'fcm_tokens/many': { tokens: Array.from({ length: 1000 }, (_, at) => `t${at}`) }, // his own page wrote them
  })
  const asked = outside(({ host }) =>
    host === 'token.example' ? [200, { access_token: 't', expires_in: 1 }] : [200, {}],
  )
  await sendPush(backend, {
    to: ['odd', 'lan', 'nobody'],
    title: 'Phiên mới',
    body: '…',
    data: { type: 'NEW_SESSION' },
  })
  expect(asked.slice(1).map(({ body }) => body.message.token)).toEqual(['old', 'new'])
  await sendPush(backend, { to: ['many'], title: 'Phiên mới', body: '…' })
  expect(asked.length).toBeLessThan(30)
  expect(asked.at(-1)!.body.message.token).toBe('t999')
  outside(({ host }) => (host === 'token.example' ? [200, { access_token: 't', expires_in: 1 }] : [404, {}]))
  await sendPush(backend, { to: ['lan'], title: 'Phiên mới', body: '…' })
  expect(backend.documents.get('fcm_tokens/lan')).toEqual({ tokens: [] })
  rmSync(file)
})
