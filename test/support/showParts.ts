import { build } from 'esbuild'
import { chromium } from 'playwright-core'
import { findBrowser } from '../../src/platform/browser/findBrowser.ts'

/** Parts of the window, as a program of its own shows them, in a browser without the rest. */
export async function showParts(program: string) {
  const { outputFiles } = await build({
    entryPoints: [program],
    inject: ['src/renderer/main_window/shell/design/styles.ts'],
    outdir: '/',
    bundle: true,
    write: false,
    format: 'iife',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    // The type face belongs to the application, which they do without.
    loader: { '.woff2': 'empty' },
    logLevel: 'error',
  })
  const text = (end: string) => outputFiles.find(({ path }) => path.endsWith(end))!.text

  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = await chromium.launch({ executablePath: findBrowser()!, args })
  const page = await browser.newPage({ viewport: { width: 900, height: 700 } })
  page.setDefaultTimeout(120_000)
  await page.setContent('<div id="root"></div>')
  await page.addStyleTag({ content: text('.css') })
  await page.addScriptTag({ content: text('.js') })
  return page
}
