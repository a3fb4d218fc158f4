import { renderSVG } from 'uqr';

import type { ProviderId } from '../models/providerIds.ts';
import { escapeHtml } from '../shared/html.ts';

export const PAIRING_QR_CSP =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";

const PROVIDER_LABEL: Partial<Record<ProviderId, string>> = {
  google: 'Google Gemini',
  anthropic: 'Anthropic',
  openai: 'OpenAI',
};

export async function renderPairingQrSvg(text: string): Promise<string> {
  return renderSVG(text, { ecc: 'M', border: 1 });
}

/** Returns the whole page that shows the code: no script, no link, nothing from the network. */
export function buildPairingQrHtml(svg: string, provider: ProviderId): string {
  const label = escapeHtml(PROVIDER_LABEL[provider] ?? provider);
  const image = `data:image/svg+xml;base64,${Buffer.from(svg, 'utf8').toString('base64')}`;
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${PAIRING_QR_CSP}">
<title>Pair your phone</title>
<style>
  body { margin: 0; min-height: 100vh; display: flex; flex-direction: column; align-items: center;
    justify-content: center; gap: 16px; background: #fff; font: 13px/1.45 system-ui, sans-serif; }
  img { width: 256px; height: 256px; image-rendering: pixelated; }
  p { margin: 0; max-width: 300px; color: #64748b; text-align: center; }
</style>
<img src="${image}" alt="Mobile pairing QR code" width="256" height="256">
<p>Scan with the Kelvo Mobile app. This code carries your ${label} API key straight to your phone, and expires in 10 minutes.</p>
</html>`;
}
