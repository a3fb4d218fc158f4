// The script that each window runs before its page's own scripts. It is built into a single file.
import { findBridgeHost } from '../shell/findBridgeHost.ts';
import { appBridgeAllowedFor } from '../trust/appOrigin.ts';
import { exposeToPage } from './exposeToPage.ts';
import { openOutsideLinksInNewWindow } from './openOutsideLinksInNewWindow.ts';

const host = findBridgeHost();
exposeToPage(host);
if (host && appBridgeAllowedFor(host.pageUrl, host.argv)) openOutsideLinksInNewWindow(host);
