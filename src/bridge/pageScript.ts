// The script that each window runs before its page's own; built into one file.
import { findBridgeHost } from '../shell/findBridgeHost.ts';
import { lendToPage } from './lendToPage.ts';

lendToPage(findBridgeHost());
