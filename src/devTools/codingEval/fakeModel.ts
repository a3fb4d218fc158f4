/*
 * Stands in for a model client with scripted replies, so a run can go through its steps without a
 * real model. The first call requests a shell command, and later calls return closing text.
 */
import type { GoogleModelsClient, GoogleResponse } from '../../core/providers/google/client.ts';

const USAGE = { promptTokenCount: 1000, candidatesTokenCount: 100 };

/** A model that looks around once and changes nothing. It shows that everything but the model works. */
export function createFakeModel(): GoogleModelsClient {
  // The count belongs to the client, not to a run: a client used again goes straight to the
  // closing text.
  let calls = 0;
  return {
    models: {
      generateContent() {
        calls += 1;
        const response: GoogleResponse =
          calls === 1
            ? answerWith({ functionCall: { name: 'bash', args: { command: 'ls && npm test' } } })
            : answerWith({ text: '(fake model) Looked around; made no change.' });
        return Promise.resolve(response);
      },
    },
  };
}

type Part = NonNullable<
  NonNullable<NonNullable<GoogleResponse['candidates']>[number]['content']>['parts']
>[number];

/**
 * Puts the part both in the shortcut fields and in the candidates, so that readers of either see
 * the same reply.
 */
function answerWith(part: Part): GoogleResponse {
  return {
    text: part.text ?? '',
    functionCalls: part.functionCall ? [part.functionCall] : [],
    candidates: [{ content: { role: 'model', parts: [part] } }],
    usageMetadata: USAGE,
  };
}
