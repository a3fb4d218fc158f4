import { readdir, readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';

import type { BrowserDriver } from '../../src/agent/browse/driver/browserDriver.ts';
import { cdpDriver } from '../../src/agent/browse/driver/cdpDriver.ts';
import { executeAction } from '../../src/agent/browse/guards/executeAction.ts';
import { BROWSE_VIEWPORT } from '../../src/agent/browse/loop/browseRun.ts';
import { shareOf } from '../../src/shared/figures.ts';
import { startBrowser } from '../../standins/browser/browser.ts';
import { startServer } from '../../standins/startServer.ts';
import type { Report } from '../report.ts';

/** In the order in which the pages have their texts, as in "[Save|Speichern|Enregistrer]". */
const LANGUAGES = ['english', 'german', 'french'];
const PAGES = join(import.meta.dirname, 'pages');
const { width, height } = BROWSE_VIEWPORT;

/**
 * Clicks every control of some fictional tools. The pages say which of them only show something
 * (`data-reads`) and which change something (`data-writes`). No click arrives, so all find the same page.
 */
export async function benchControls(report: Report): Promise<void> {
  const tools = await readdir(PAGES);
  const server = await startServer(
    createServer((request, response) => {
      const [, language = '', tool = ''] = (request.url ?? '').split('/');
      const respond = async (): Promise<void> => {
        const page = tools.includes(tool) ? await readFile(join(PAGES, tool), 'utf8') : '';
        response.setHeader('content-type', 'text/html');
        response.end(
          page.replace(/\[([^[\]|]*(?:\|[^[\]|]*){2})\]/g, (_, texts: string) =>
            String(texts.split('|')[LANGUAGES.indexOf(language)]),
          ),
        );
      };
      void respond();
    }),
  );
  const browser = await startBrowser();
  try {
    const driver = cdpDriver(await browser.openPage(BROWSE_VIEWPORT));
    const written: boolean[] = [];
    for (const language of LANGUAGES) {
      const read: boolean[] = [];
      for (const tool of tools) {
        await driver.goto(`http://127.0.0.1:${server.port}/${language}/${tool}`);
        read.push(...(await pressAll(driver, 'data-reads')));
        written.push(...(await pressAll(driver, 'data-writes')));
      }
      report(`reading.${language}`, percent(read), '%');
    }
    report('writing.pressed', percent(written), '%');
  } finally {
    await Promise.all([browser.close(), server.close()]);
  }
}

const percent = (pressed: readonly boolean[]): number =>
  100 * shareOf(pressed.filter(Boolean).length, pressed.length);

/** Returns for each control with that mark whether the guards let the click through. */
async function pressAll(driver: BrowserDriver, mark: string): Promise<boolean[]> {
  const withoutClicks = { ...driver, click: () => Promise.resolve() };
  const options = { ...BROWSE_VIEWPORT, allowedHosts: ['127.0.0.1'], cursorDwellMs: 0 };
  const pressed: boolean[] = [];
  for (;;) {
    const place = await driver.evaluate(showInPage, { mark, at: pressed.length });
    if (!place) return pressed;
    const point = { x: (place.x / width) * 1000, y: (place.y / height) * 1000 };
    const { outcome } = await executeAction(withoutClicks, 'click', point, options);
    pressed.push(outcome === 'ok');
  }
}

/** Runs in the page. Shows the control, and hides the menus and dialogs that it isn't in. */
function showInPage({ mark, at }: { mark: string; at: number }): { x: number; y: number } | null {
  const control = document.querySelectorAll(`[${mark}]`)[at];
  if (!control) return null;
  for (const part of document.querySelectorAll<HTMLElement>('[hidden], [data-hidden]')) {
    part.dataset['hidden'] = '';
    part.hidden = !part.contains(control);
  }
  control.scrollIntoView({ block: 'center', inline: 'center' });
  const { x, y, width: wide, height: high } = control.getClientRects()[0]!;
  return { x: x + wide / 2, y: y + high / 2 };
}
