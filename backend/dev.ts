// Pages straight from web/, for daily work: they reload by themselves when a file changes.
import { companyHead } from '#backend/pages'
import type { Service } from '#backend/services'

/** What the back end does not know itself it hands on to this. Vite's reload socket takes the next port. */
export async function devPages(port: number): Promise<Service> {
  const { createServer } = await import('vite')
  const company = (page: string) => page.replace('<head>', () => `<head>${companyHead()}`)
  const vite = await createServer({
    server: { middlewareMode: true, hmr: { host: '127.0.0.1', port: port + 1 } },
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
    close: () => vite.close(),
  }
}
