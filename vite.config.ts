import { readdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { defineConfig } from 'vite'

const entries = readdirSync('web')
  .filter((name) => name.endsWith('.html'))
  .map((name) => resolve('web', name))

export default defineConfig({
  root: 'web',
  build: { outDir: '../dist', emptyOutDir: true, target: 'chrome95', rolldownOptions: { input: entries } },
})
