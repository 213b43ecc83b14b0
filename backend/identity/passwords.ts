// Passwords are kept as scrypt hashes: `scrypt$N$salt$hash`.
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'

const derive = (password: string, salt: Buffer, N: number) =>
  new Promise<Buffer>((resolve, reject) =>
    scrypt(password.normalize('NFC'), salt, 32, { N, r: 8, p: 1, maxmem: 256 * N * 8 }, (error, key) =>
      error ? reject(error) : resolve(key),
    ),
  )

export async function hashPassword(password: string, cheap = false) {
  const N = cheap ? 1024 : 32768
  const salt = randomBytes(16)
  return `scrypt$${N}$${salt.toString('base64')}$${(await derive(password, salt, N)).toString('base64')}`
}

export async function matchesHash(password: string, stored: string) {
  const [, N, salt, hash] = stored.split('$')
  const expected = Buffer.from(hash!, 'base64')
  return timingSafeEqual(await derive(password, Buffer.from(salt!, 'base64'), Number(N)), expected)
}
