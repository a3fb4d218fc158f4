import { type Child, el } from '../ui.ts';

/** What keeps Kelvo from hearing or writing, one line each, until it is mended. */
export interface Troubles {
  readonly element: HTMLElement;
  /** Says it, or something else of the same kind in its place. */
  say(kind: string, title: string, detail: string, ...actions: Child[]): void;
  end(kind: string): void;
}

export function createTroubles(): Troubles {
  const element = el('div', { className: 'troubles', role: 'status' });
  const lines = new Map<string, HTMLElement>();
  return {
    element,
    say(kind, title, detail, ...actions) {
      const line = lines.get(kind) ?? el('div');
      line.replaceChildren(
        el('p', {}, el('strong', {}, title), ' ', detail),
        el('div', { className: 'row' }, ...actions),
      );
      lines.set(kind, line);
      if (!line.isConnected) element.append(line);
    },
    end(kind) {
      lines.get(kind)?.remove();
      lines.delete(kind);
    },
  };
}
