import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { buildProgram, PROGRAM_FOLDER } from '../../scripts/build.ts';
import { startWebStandin, type WebStandin } from '../../standins/web/server.ts';
import { createChromiumShell } from '../shell/chromium/chromiumShell.ts';
import { composeApp } from './composeApp.ts';
