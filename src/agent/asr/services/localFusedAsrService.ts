/*
 * Joins the shared perception step to the local server: fusePerceptionWindow gets a generate
 * function that posts to llama-server, and its result is returned with the token usage and a cost
 * of zero. Settings are resolved once, when the service is created; the generate function is made
 * anew for each window.
 */
import type { ToolLoopUsage } from '../../../models/pricing.ts';
import type { Env } from '../../../shared/env.ts';
import type { FetchFn } from '../../../shared/http.ts';
import { fusePerceptionWindow } from '../perception/fusedWindow.ts';
import type { AsrService, VoicePrior } from '../types.ts';
import { resolveReportDropped, resolveSelfChannel } from './asrSettings.ts';
import { createLocalFusedGenerate } from './localFusedGenerate.ts';

const LOCAL_FUSED_MODEL_LABEL = 'gemma-4-12b (llama.cpp fused)';

interface FusedLocalAsrOptions {
  env?: Env | undefined;
  /** Model tag for the server. */
  model?: string | undefined;
  fetchImpl?: FetchFn | undefined;
  voicePrior?: VoicePrior | undefined;
  reportDropped?: boolean | undefined;
}

/** Returns the transcript and the verdict from the local llama-server. */
export function createFusedLocalAsrService(options: FusedLocalAsrOptions = {}): AsrService {
  const { env = process.env, model, fetchImpl, voicePrior } = options;
  const settings = {
    selfChannel: resolveSelfChannel(env),
    reportDropped: resolveReportDropped(env, options.reportDropped),
  };
  return {
    modelLabel: LOCAL_FUSED_MODEL_LABEL,
    channels: 'stereo',
    async transcribeWindow(window) {
      let usage: ToolLoopUsage | undefined;
      // Made for each window so that its callback writes to this call's own variable, and
      // overlapping windows can't mix their counts.
      const generate = createLocalFusedGenerate({
        env,
        model,
        fetchImpl,
        onUsage: (reported) => {
          usage = reported;
        },
      });
      const result = await fusePerceptionWindow(
        { ...window, ...settings },
        { generate, voicePrior },
      );
      // Without a report the usage key is left out altogether.
      return { ...result, ...(usage ? { usage } : {}), estimatedCostUsd: 0 };
    },
  };
}
