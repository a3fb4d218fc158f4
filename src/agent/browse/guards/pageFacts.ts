/** What the page says around a control, and what would follow from using it. */
export interface ControlFacts {
  /** Where its link or its form leads. */
  readonly address?: string;
  /** How it asks the server, if it says so. */
  readonly method?: string;
  /** What the dialog around it asks. */
  readonly question?: string;
  /** What it is called, and the controls around it. */
  readonly names?: readonly ControlName[];
  /** The value that it holds, which the page may save at once. */
  readonly held?: HeldValue | null;
}

export interface ControlName {
  readonly words: string;
  /** A button tells what it does; a link, a tab or a choice, what it is; an icon, how it is coded. */
  readonly says: 'order' | 'thing' | 'code';
}

export interface HeldValue {
  /** Of several things, any can be ticked. */
  readonly kind: 'text' | 'choice' | 'switch' | 'tick';
  readonly name: string;
  /** What the developers call the places around it, and the page. */
  readonly place: string;
  /** The first of the choices, or the text that was there before. */
  readonly value: string;
  readonly isInRow: boolean;
  /** Its form has a button, and keeps nothing before that is pressed. */
  readonly hasButton: boolean;
  /** The button beside a field without a form; Enter often presses it. */
  readonly beside: string;
}

export interface ElementAtPoint extends ControlFacts {
  /** The element and those around it, up to the one that a click there activates. */
  readonly desc: string;
  /** As the document has it; empty when nothing is there. */
  readonly tag: string;
  /** The point lies in a frame or a shadow root that can't be looked into. */
  readonly isHidden: boolean;
}

/** What has the focus. */
export interface FocusedElementInfo extends ControlFacts {
  readonly tag: string;
  /** Of an INPUT. */
  readonly type?: string;
  readonly role?: string;
  readonly contentEditable?: true;
  readonly readOnly?: true;
  readonly label?: string;
  /** What Enter presses: the element's highlighted suggestion, or else its form's button. */
  readonly formSubmitLabel?: string;
  /** Space picks it up, and the arrow keys move it. */
  readonly isDraggable?: true;
  /** The focus is somewhere inside, where it can't be seen. */
  readonly isHidden?: true;
}

/** How the functions in the page read its elements. */
export interface PageReader {
  /** Selectors of what takes text, and of what a form is sent with. */
  readonly TEXTS: string;
  readonly BUTTONS: string;
  attribute(element: Element, name: string): string;
  joined(...words: readonly string[]): string;
  textIn(element: Element | null | undefined): string;
  /** In capitals, unless it belongs to a drawing. */
  tagOf(element: Element): string;
  /** Also across shadow roots, as are the elements that `closest` finds. */
  parentOf(element: Element): Element | null;
  closest(element: Element, selector: string): Element | undefined;
  /** The texts of the elements that the attribute names. */
  textsBy(element: Element, name: string): string;
  /** What it is called beside its text. */
  nameOf(element: Element): string;
  textOf(element: Element): string;
  /** For a button without a word: its icon's name, or else what the developers called it. */
  codeNameOf(element: Element): string;
  hasShortText(element: Element): boolean;
  /** The controls among the element and what is around it, from the inside. */
  clickablesFrom(element: Element): Element[];
  /** Null where it can't be looked into; none of what is no frame. */
  documentIn(frame: Element): Document | null | undefined;
  /** Whether a closed shadow root shows something in the element's place. */
  hidesInside(element: Element): boolean;
}

/** What a look has found, for the functions that go on from there. */
export interface Found {
  readonly target: Element;
  /** What Enter presses. */
  readonly submit?: Element | undefined;
  /** The controls around the target, from the inside. */
  readonly clickables: readonly Element[];
  /** What the input activates beside it, and where the keys of an empty frame go. */
  readonly alsoReached: readonly (Element | null | undefined)[];
}

/** What the functions in the page leave each other. Each document has its own, out of its reach. */
export interface GuardWorld {
  kelvoRead?: PageReader;
  kelvoFound?: Found | undefined;
  /** The fields that the agent has typed into. */
  kelvoTyped?: WeakSet<EventTarget>;
}
