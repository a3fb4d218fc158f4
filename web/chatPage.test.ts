/*
 * Plays one long conversation on the chat page and checks both ends of it: the runs and permission
 * decisions that reach the program, and what the page shows in return. The handlers mostly record
 * what arrives, while the test answers a run through `finish` and streams events into it through
 * `push`. Each new run replaces both functions, so they act on the latest run only. Later
 * expectations count runs and messages from the beginning, so a step can't be moved or added
 * without changing them.
 */
import { expect, test, vi } from 'vitest';

import { asRecord, type UnknownRecord } from '../src/shared/input.ts';
import { startWebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

test('the chat sends the conversation, shows where it looks things up, and writes down what was decided', async () => {
  const server = await startWebServer({ port: 0 });
  const runs: UnknownRecord[] = [];
  const decisions: UnknownRecord[] = [];
  let finish = (_reply: object): void => undefined;
  let push = (_channel: string, _payload: object): void => undefined;
  const window = await openTestWindow(server, (router) => {
    router.handle('agent:run', ({ sender }, run: UnknownRecord) => {
      runs.push(run);
      // The closure keeps the sender and `requestId` of this run, so events that are pushed later
      // are attributed to it.
      push = (channel, payload) =>
        sender.send(channel, { requestId: run['requestId'], ...payload });
      // The run stays pending until the test calls `finish`, which is what lets it ask another
      // question while the page is still busy.
      return new Promise((resolve) => (finish = resolve));
    });
    router.on('agent:permission-response', (_event, decision: UnknownRecord) =>
      decisions.push(decision),
    );
  });
  const { evaluate, until } = window;
  // Submits without waiting for a run, so it also suits questions that the page refuses.
  const enter = (question: string) =>
    evaluate(`(() => {
      const line = document.querySelector('.chat .ask');
      line.querySelector('textarea').value = ${JSON.stringify(question)};
      line.requestSubmit();
    })()`);
  // Once this returns, `finish` and `push` belong to the new run.
  const ask = async (question: string) => {
    const count = runs.length;
    await enter(question);
    await vi.waitFor(() => expect(runs).toHaveLength(count + 1));
  };
  const wantsToWrite = async (permissionId: string, oldFileChangedAt?: number) => {
    const input = { filename: 'notes.md', content: 'Raise the delay.' };
    const tool = 'mcp__kelvo__write_handoff';
    push('agent:permission-request', { permissionId, tool, input, oldFileChangedAt });
    await until(`document.querySelector('.approval textarea')?.value === 'Raise the delay.'`);
    // A click in the first moment was meant for what was there before.
    await until(`!document.querySelector('.approval [aria-disabled]')`);
  };
  // Hidden buttons may carry the same label, so only a visible one is clicked.
  const click = (label: string) =>
    evaluate(
      `[...document.querySelectorAll('.chat button')].find((each) => each.checkVisibility() && each.innerText === '${label}').click()`,
    );
  const shown = () => evaluate(`document.querySelector('.conversation').innerText`);
  try {
    await window.signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'chat'`);

    await ask('What did we decide?');
    push('agent:chunk', { chunk: { kind: 'tool', text: 'Calling search_past_meetings…' } });
    await until(
      `document.querySelector('.lookups').innerText.includes('Looking in past meetings')`,
    );
    const toast = `document.querySelector('.toasts').lastChild.innerText`;
    await enter('And the ticket?');
    expect(await evaluate(toast)).toContain('still answering');
    await wantsToWrite('one');
    await enter('And the ticket?');
    expect(await evaluate(toast)).toContain('needs your yes or no');
    await evaluate(`(() => {
      document.querySelector('.approval textarea').value = 'Keep the delay.';
      document.querySelector('.approval').requestSubmit();
    })()`);
    // Months count from zero, so 6 is July, and the date is built in local time.
    await wantsToWrite('two', +new Date(2020, 6, 15));
    expect(await shown()).toContain('last changed on Wednesday, 15 July 2020');
    finish({ ok: true, text: 'To keep **the delay**. <img src=x onerror=alert(1)>' });
    await until(`!document.querySelector('.busy')`);
    expect(await shown()).toContain('To keep the delay. <img src=x');
    // A run that has ended is no longer waiting for anything.
    expect(await evaluate(`document.querySelectorAll('.approval').length`)).toBe(0);
    // Nobody answered request `two`: the end of its run declined it.
    await vi.waitFor(() =>
      expect(decisions).toEqual([
        {
          permissionId: 'one',
          verdict: 'edit',
          updatedInput: { filename: 'notes.md', content: 'Keep the delay.' },
        },
        { permissionId: 'two', verdict: 'decline' },
      ]),
    );

    await ask('Who said so?');
    // The two refused questions became neither runs nor messages, so this is the second run.
    expect(asRecord(runs[1])).toMatchObject({
      userId: 'mira-solberg',
      messages: [
        { role: 'user', text: 'What did we decide?' },
        { role: 'assistant', text: expect.stringContaining('To keep') },
        { role: 'user', text: 'Who said so?' },
      ],
    });
    // The second run is still unanswered here, so the reloaded page offers to ask again.
    await window.load();
    await until(`document.querySelector('.conversation')?.innerText.includes('Ask again')`);
    expect(await shown()).toContain('To keep the delay.');
    await evaluate(`document.querySelector('.exchange .button').click()`);
    await vi.waitFor(() => expect(runs).toHaveLength(3));
    finish({ ok: false, error: 'No Google API key available.', errorClass: 'NO_KEY' });
    await until(`document.querySelector('.problem a')?.hash === '#settings/models'`);

    // A new chat loses nothing, not even an answer that is still to come.
    await evaluate(`location.hash = 'chat'`);
    await ask('And the ticket?');
    await click('New chat');
    expect(await shown()).toBe('');
    // The answer arrives while its chat is out of sight, and must still be added to it.
    finish({ ok: true, text: 'It is ORD-423.' });
    await click('Back to the last chat');
    await until(`document.querySelector('.conversation').innerText.includes('It is ORD-423.')`);
    expect(await shown()).toContain('To keep the delay.');
    await ask('Whose is it?');
    await click('New chat');
    await ask('What is new?');
    expect(runs.at(-1)).toMatchObject({ messages: [{ role: 'user', text: 'What is new?' }] });
    expect(await shown()).not.toContain('ORD-423');

    // A question stays in view below a long answer.
    finish({ ok: true, text: 'Nothing.\n\n'.repeat(60) });
    await until(`!document.querySelector('.busy')`);
    await ask('Nothing at all?');
    // Two animation frames let layout and scrolling settle. At the very bottom the gap is 0, and
    // fractions of a pixel are tolerated.
    const bottomGap = await evaluate(`new Promise((done) => {
      const { parentElement: stage } = document.querySelector('.conversation');
      const measure = () => done(stage.scrollHeight - stage.clientHeight - stage.scrollTop);
      requestAnimationFrame(() => requestAnimationFrame(measure));
    })`);
    expect(bottomGap).toBeLessThan(2);
  } finally {
    await window.close();
    await server.close();
  }
});
