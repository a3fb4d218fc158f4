/*
 * Runs the chat: it sends questions to the agent one at a time, shows progress and answers, and
 * collects the user's decisions on what Kelvo wants to write. Each question becomes an exchange in
 * a shared array, which is both saved and sent as the history. The current run ties chunks,
 * permission requests and the final answer to their question by requestId. "New chat" only sets
 * the old chat aside; asking something in the new one gives it up.
 */
import { textField } from '../../../src/shared/input.ts';
import { el, quiet } from '../../../src/ui/elements.ts';
import { announce, toast } from '../../../src/ui/messages.ts';
import { createAskLine } from '../askLine.ts';
import { call } from '../bridge.ts';
import { approvalForm } from '../chat/approval.ts';
import { type Exchange, messagesOf, openConversation } from '../chat/conversation.ts';
import { createExchangeView, type ExchangeView } from '../chat/exchangeView.ts';
import type { Place } from '../place.ts';
import { problemOfRefusal } from '../problems.ts';

/** The question that is being answered. */
interface Run {
  /**
   * A new id for each question. Whatever arrives with a different id belongs to a run that has
   * ended.
   */
  readonly requestId: string;
  readonly exchange: Exchange;
  readonly view: ExchangeView;
}

export const chatPlace: Place = {
  id: 'chat',
  name: 'Chat',
  icon: 'chat',
  open({ bar, log, stage, foot }, context) {
    const { bridge, account } = context;
    const conversation = openConversation(account.id);
    const { exchanges } = conversation;
    let run: Run | undefined;
    /** The last chat, until something is asked in the new one. Its question may still be answered. */
    let last: { readonly exchanges: Exchange[]; readonly elements: Element[] } | undefined;
    /** The forms with what Kelvo wants to write, and is waiting for. */
    const undecided = new Map<string, HTMLElement>();

    const list = el('div', { className: 'conversation' });
    const back = el(
      'button',
      { type: 'button', className: 'button', hidden: true },
      'Back to the last chat',
    );
    const empty = el(
      'div',
      { className: 'empty' },
      quiet('Ask about your meetings, your code or your work tools.'),
      back,
    );
    const another = el('button', { type: 'button', className: 'button push' }, 'New chat');
    const askLine = createAskLine((question) => {
      // A run blocks further questions only in its own chat. When "last" is set, the run belongs
      // to the chat that was set aside, and ask ends it.
      if (run && !last) {
        const [form] = undecided.values();
        form?.scrollIntoView({ block: 'nearest' });
        toast(
          form
            ? 'First, Kelvo needs your yes or no.'
            : 'Kelvo is still answering your last question.',
        );
        return false;
      }
      void ask(question);
      return true;
    });
    log.hidden = true;
    stage.role = 'region';
    stage.ariaLabel = 'Conversation';
    stage.append(list, empty);
    foot.append(askLine.element);
    bar.append(another);

    const setLast = (chat: typeof last): void => {
      last = chat;
      back.hidden = chat === undefined;
    };

    const add = (exchange: Exchange, isNew: boolean): ExchangeView => {
      const view = createExchangeView(exchange, {
        isNew,
        askAgain() {
          if (run) return;
          // The old attempt leaves both the history and the page, and the question is asked again
          // as the newest one.
          exchanges.splice(exchanges.indexOf(exchange), 1);
          view.element.remove();
          askLine.focus();
          void ask(exchange.question);
        },
      });
      list.append(view.element);
      return view;
    };

    const ask = async (question: string): Promise<void> => {
      // The first question in a new chat gives up the last one: its open forms are declined and
      // the way back disappears.
      if (last) {
        endRun();
        setLast(undefined);
      }
      const exchange: Exchange = { question, lookups: [] };
      // Must come before messagesOf, which builds the request from this array. Saving here also
      // keeps the question if no answer ever comes.
      exchanges.push(exchange);
      conversation.save();
      const view = add(exchange, true);
      const requestId = crypto.randomUUID();
      run = { requestId, exchange, view };
      view.show(true);
      stage.scrollTop = stage.scrollHeight;
      try {
        const request = { messages: messagesOf(exchanges) };
        const { text } = await call(bridge.runAgent(request, requestId, account.id));
        exchange.answer = text;
      } catch (error) {
        // This waits too, so the run is compared only after it.
        const { text, isInSettings } = await problemOfRefusal(context, error);
        Object.assign(exchange, { failure: text, isInSettings });
      }
      // Something may have been asked in a new chat in the meantime.
      if (run?.requestId !== requestId) return;
      endRun();
      view.show(false);
      conversation.save();
    };

    const decline = (permissionId: string): void =>
      bridge.respondToPermission({ permissionId, verdict: 'decline' });
    const endRun = (): void => {
      run = undefined;
      // Forms that are still open get a "decline", so that no request is left without a verdict
      // when its run ends.
      for (const permissionId of undecided.keys()) decline(permissionId);
      undecided.clear();
    };

    bridge.onAgentChunk(({ requestId, chunk }) => {
      if (run?.requestId !== requestId) return;
      const { exchange, view } = run;
      if (chunk.kind === 'assistant') view.say(chunk.text);
      // "Calling mcp__kelvo__find_notes…" gives "find_notes", and "Calling Read…" gives "Read".
      // Each tool is listed once per exchange, however often it is called.
      const tool = /^Calling (?:mcp__kelvo__)?(\w+)…$/.exec(chunk.text)?.[1];
      if (chunk.kind !== 'tool' || tool === undefined || exchange.lookups.includes(tool)) return;
      exchange.lookups.push(tool);
      view.show(true);
    });
    bridge.onPermissionRequest((request) => {
      const { requestId, permissionId, input } = request;
      // A request from a run that has ended is declined at once, without a form.
      if (run?.requestId !== requestId) {
        decline(permissionId);
        return;
      }
      const { view } = run;
      const form = approvalForm(request, (decision) => {
        // Must be removed once decided, or endRun would decline the same request afterwards.
        undecided.delete(permissionId);
        bridge.respondToPermission({ permissionId, ...decision });
        const word = decision.verdict === 'decline' ? 'no' : 'yes';
        view.decided(form, `You said ${word} to ${textField(input, 'filename')}.`);
        askLine.focus();
      });
      undecided.set(permissionId, form);
      view.ask(form);
      form.scrollIntoView({ block: 'nearest' });
      announce(form.ariaLabel ?? '', form);
      // While another place is visible, the form can't be seen, so a toast points to it.
      if (!stage.checkVisibility()) toast('Kelvo is waiting for your yes or no in the chat.');
    });

    another.addEventListener('click', () => {
      // With nothing asked yet, a second click keeps the chat that was set aside instead of
      // replacing it with an empty one.
      if (exchanges.length > 0) {
        // Copies, because the conversation and the list are emptied right after.
        setLast({ exchanges: [...exchanges], elements: [...list.children] });
        conversation.clear();
        list.replaceChildren();
      }
      askLine.focus();
    });
    back.addEventListener('click', () => {
      if (!last) return;
      // Fills the existing array, which ask and add also use. The elements are the same ones as
      // before, so a run that is still going continues in its view.
      exchanges.push(...last.exchanges);
      list.append(...last.elements);
      setLast(undefined);
      conversation.save();
      stage.scrollTop = stage.scrollHeight;
      askLine.focus();
    });
    for (const exchange of exchanges) add(exchange, false).show(false);

    // Runs on every visit to the chat, and ignores the rest of the address.
    return () => {
      stage.scrollTop = stage.scrollHeight;
      askLine.focus();
    };
  },
};
