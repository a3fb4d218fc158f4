import type { Language } from './languages.ts';

/** What the page makes of a control, and what using it would do. */
export interface ControlFacts {
  /** The names of the control and of those around it that a click also reaches. */
  readonly names?: readonly ControlName[];
  /** The names of what Enter presses instead: the highlighted suggestion or the form's button. */
  readonly pressed?: readonly ControlName[];
  /** Where its link or form leads. */
  readonly address?: string;
  /** The HTTP method of its request, if the page names one. */
  readonly method?: string;
  /** The field that it belongs to, whose value the page may save immediately. */
  readonly field?: Field | undefined;
  /** What the dialog around it says, or the heading of the section, or the button that opened its menu. */
  readonly about?: string;
  /** It is where dialogs have their cross. */
  readonly isInCorner?: boolean;
  /** It is what a list's row is called, or an icon in a row. */
  readonly isRowTitle?: boolean;
  /** Code or an ID is in front of it. */
  readonly isBesideCode?: boolean;
  /** It is in a dialog or in something else that lies above the page. */
  readonly isAbovePage?: boolean;
  /** What the page's code calls the icon that it shows in place of words. */
  readonly icon?: string;
  /** The same of an icon beside its words, if the click would reach that. */
  readonly part?: string;
  /** The page calls it a button. */
  readonly isButton?: boolean;
  /** What the words may be in. Empty if that isn't known. */
  readonly languages?: readonly Language[];
}

export interface ControlName {
  readonly words: string;
  /**
   * A `view`, such as a tab, only shows something, and a `link` leads to its address. A `menu` opens, a
   * `choice` is a value, and a `cross` takes one away. A `label` is a text that may be a button. Anything
   * else is a `command`, or an `icon` if it shows no words: then these are what the page's code calls it.
   */
  readonly says: 'view' | 'link' | 'menu' | 'choice' | 'cross' | 'label' | 'command' | 'icon';
}

export interface Field {
  readonly kind: 'text' | 'choice' | 'toggle' | 'tick' | 'switch';
  readonly name: string;
  /** What the page's code calls the elements around it, up to the record that it belongs to. */
  readonly place: string;
  /** What it shows, and what can be chosen there. */
  readonly shown: readonly string[];
  /** What the fields beside it show. */
  readonly others?: readonly string[];
  /** A list or a chart is right below it. */
  readonly isAboveList?: boolean;
  /** A field to search or filter is in its line. */
  readonly isNearSearch?: boolean;
  /** It belongs to a table's row, a dialog or a description. */
  readonly isInRecord?: boolean;
  /** Its form has a button, and saves no text until that is pressed. */
  readonly hasButton?: boolean;
  /** Its menu is open, so that Enter and Tab choose what is highlighted there. */
  readonly isOpen?: boolean;
}

/** What a click at a point would reach. */
export interface ElementAtPoint extends ControlFacts {
  /** Describes the element and those around it, up to the one that a click there activates. */
  readonly desc: string;
  /** The tag name as in the document, or an empty string if nothing is there. */
  readonly tag: string;
  /** It is a frame, a shadow root or a drawing that can't be inspected. */
  readonly isHidden?: boolean;
}

/** Describes the element that has the focus. */
export interface FocusedElementInfo extends Omit<ElementAtPoint, 'desc'> {
  /** The type of an INPUT. */
  readonly type?: string;
  readonly role?: string;
  readonly contentEditable?: boolean;
  readonly readOnly?: boolean;
  readonly label?: string;
  /** Space picks it up, and the arrow keys move it. */
  readonly isDraggable?: boolean;
}

/** What the functions in the page share. Each document has its own, which the page can't reach. */
export interface GuardWorld {
  kelvoFound?: {
    /** The element that was looked at, and those around it. */
    readonly path: readonly Element[];
    /** What the input activates besides these. */
    readonly alsoReached: readonly (Element | null | undefined)[];
  };
  /** The fields that the agent has typed into. */
  kelvoTyped?: WeakSet<EventTarget>;
}
