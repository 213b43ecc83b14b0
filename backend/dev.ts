// Pages straight from web/, for daily work: they reload by themselves when a file changes.
import { Server } from 'node:http'
import { companyHead } from '#backend/pages'
import type { Service } from '#backend/services'

/**
 * What the back end does not know itself it hands on to this. Pages hear of changes by its own port: while it starts anew, they
 * wait until it answers.
 */
export async function devPages(): Promise<Service> {
  const { createServer } = await import('vite')
  const sockets = new Server()
  const company = (page: string) => page.replace('<head>', () => `<head>${companyHead()}`)
  const vite = await createServer({
    server: { middlewareMode: true, ws: { server: sockets } },
    appType: 'mpa',
    plugins: [{ name: 'company', transformIndexHtml: company }],
  })
  return {
    handle: (request, response) =>
      new Promise((done, fail) => {
        response.once('close', () => done(true))
        vite.middlewares(request, response, (error?: unknown) => {
          if (error) fail(error instanceof Error ? error : new Error(String(error)))
          else done(false)
        })
      }),
    upgrade: (request, socket, head) => sockets.emit('upgrade', request, socket, head),
    close: () => vite.close(),
  }
}
