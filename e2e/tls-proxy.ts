// A proxy with HTTPS before the back end, as a company has one, with a certificate that it makes itself.
import { generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'

/** DER: a tag, a length, what is inside. */
function der(tag: number, ...inside: Buffer[]): Buffer {
  const content = Buffer.concat(inside)
  const { length } = content
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255]
  return Buffer.concat([Buffer.from([tag, ...size]), content])
}
const list = (...inside: Buffer[]) => der(0x30, ...inside)
const bytes = (tag: number, hex: string) => der(tag, Buffer.from(hex, 'hex'))
const text = (tag: number, value: string) => der(tag, Buffer.from(value))

/** Good for one name until 2049, signed by nobody else. */
function certificateFor(name: string) {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const ecdsaWithSha256 = list(bytes(0x06, '2a8648ce3d040302'))
  const commonName = list(der(0x31, list(bytes(0x06, '550403'), text(0x0c, name))))
  const content = list(
    bytes(0x02, '01'), // serial number
    ecdsaWithSha256,
    commonName,
    list(text(0x17, '200101000000Z'), text(0x17, '491231235959Z')),
    commonName,
    publicKey.export({ type: 'spki', format: 'der' }),
  )
  const signature = der(0x03, Buffer.from([0]), sign('sha256', content, privateKey))
  const cert = `-----BEGIN CERTIFICATE-----\n${list(content, ecdsaWithSha256, signature).toString('base64')}\n-----END CERTIFICATE-----`
  return { cert, key: privateKey.export({ type: 'pkcs8', format: 'pem' }) }
}

/** Browsers look for every name below `localhost` on their own machine. */
export async function httpsBefore(server: number, name = 'vanphong.localhost') {
  let port = server
  const forward = ({ url: path, method, headers, socket }: IncomingMessage) =>
    request({
      port,
      path,
      method,
      headers: { ...headers, 'x-forwarded-proto': 'https', 'x-forwarded-for': socket.remoteAddress },
    })
  const proxy = createServer(certificateFor(name), (asked, answer) => {
    const inner = forward(asked)
    inner.on('response', (response) => {
      answer.writeHead(response.statusCode!, response.headers)
      answer.flushHeaders()
      response.pipe(answer)
    })
    inner.on('error', () => (answer.headersSent ? answer.destroy() : answer.writeHead(502).end('Bad Gateway')))
    answer.on('close', () => inner.destroy())
    asked.pipe(inner)
  })
  proxy.on('upgrade', (asked: IncomingMessage, socket) => {
    const inner = forward(asked)
    inner.on('upgrade', ({ rawHeaders }, server, head) => {
      const lines = rawHeaders.map((part, i) => (i % 2 ? `${part}\r\n` : `${part}: `))
      socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('')}\r\n`)
      socket.write(head)
      socket.pipe(server).pipe(socket)
      server.on('error', () => socket.destroy())
      socket.on('error', () => server.destroy())
    })
    inner.on('error', () => socket.destroy())
    inner.end()
  })
  proxy.listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  return {
    origin: `https://${name}:${(proxy.address() as AddressInfo).port}`,
    /** As while an update is installed: the proxy alone answers. */
    serverStops: () => (port = 9),
    close() {
      proxy.close()
      proxy.closeAllConnections()
    },
  }
}
