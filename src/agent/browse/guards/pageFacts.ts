import type { Language } from './languages.ts';

/** What the page says around a control, and what using the control would do. */
export interface ControlFacts {
  /** Where its link or form leads. */
  readonly address?: string;
  /** The address of the page that it is on. */
  readonly page?: string;
  /** The HTTP method of its request, if the page names one. */
  readonly method?: string;
  /**
   * It submits a form whose data the site may store. Some frameworks put the whole `page` into one, and
   * every button submits that.
   */
  readonly posts?: 'form' | 'page' | undefined;
  /** What the dialog around it says, apart from its buttons. */
  readonly question?: string;
  /** If it shows an icon in place of words: what the page's code calls that. */
  readonly icon?: string;
  /** What the other buttons in its line say. */
  readonly beside?: readonly string[];
  /** The short text in front of that line, such as "Priority" or "Was this helpful?" */
  readonly caption?: string;
  /** The nearest text around it, such as the message that it answers or the number of votes. */
  readonly around?: string;
  /** There is no other field or button in its line. */
  readonly isAlone?: true;
  /** A field to search or filter is in its line. */
  readonly isNearSearch?: true;
  /** So is a query that changes nothing, such as one for logs. */
  readonly isNearQuery?: true;
  /** The names of the control and of those around it. */
  readonly names?: readonly ControlName[];
  /** The names of what Enter presses instead: the highlighted suggestion or the form's button. */
  readonly pressed?: readonly ControlName[];
  /** The value that it holds, which the page may save immediately. */
  readonly held?: HeldValue | null;
  /** What the words may be in. Empty if that isn't known. */
  readonly languages?: readonly Language[];
}

/** Tells the page's language. */
export interface PageWords {
  readonly text: string;
  /** As the page states it. */
  readonly lang: string;
}

export interface ControlName {
  readonly words: string;
  /**
   * What the page makes of the control. A `view`, such as a tab, only shows something, and a `state`,
   * such as a switch, changes something. A `link` leads to its address, perhaps to a `place` in the same
   * page, as a table's cell may do. A `menu` opens, and a `choice` is one of several values. Anything else
   * is a `command`. Without words, there is only what the page's code calls a button (`icon`) or a link
   * (`code`).
   */
  readonly says:
    | 'view'
    | 'state'
    | 'link'
    | 'place'
    | 'menu'
    | 'choice'
    | 'command'
    | 'icon'
    | 'code';
}

export interface HeldValue {
  /** `tick` is a checkbox, of which several can be ticked, and `switch` also a slider. */
  readonly kind: 'text' | 'choice' | 'switch' | 'tick';
  readonly name: string;
  /** The page's path, and what its code calls the elements around the control. */
  readonly place: string;
  /** The first of the choices, or what the field shows. */
  readonly value: string;
  /** What the field and those around it show, apart from hints and what the agent has chosen. */
  readonly shown?: readonly string[];
  /** What can be chosen there. */
  readonly choices?: readonly string[];
  /** What the button says that opened its menu. */
  readonly opener?: string;
  /** It is the field itself, whose menu or calendar is open or not. */
  readonly menu?: 'open' | 'closed';
  /** It is one of the values of such a field, so its words are no order. */
  readonly isValue?: true;
  /** Right below its line, without a heading, there is a list, a table or a chart. */
  readonly isAboveList?: true;
  /** In a table's row. */
  readonly isInRow: boolean;
  /** In a group, a bar or a menu, as filters are. A task's checkbox is on its own. */
  readonly isGrouped?: boolean;
  /** What is said before a list of checkboxes. */
  readonly heading?: string;
  /** On a list of what is to do: in sentences, with what is done struck through, or with the progress. */
  readonly isTask?: boolean;
  /** What the other fields in its line are called, and what those and the buttons say. */
  readonly line?: readonly string[];
  readonly lineValues?: readonly string[];
  /** Its form has a button, and saves nothing until that is pressed. */
  readonly hasButton: boolean;
}

export interface ElementAtPoint extends ControlFacts {
  /** Describes the element and those around it, up to the one that a click there activates. */
  readonly desc: string;
  /** The tag name as in the document, or an empty string if nothing is there. */
  readonly tag: string;
  /** The point is in a frame or shadow root that can't be inspected. */
  readonly isHidden: boolean;
}

/** Describes the element that has the focus. */
export interface FocusedElementInfo extends ControlFacts {
  readonly tag: string;
  /** The type of an INPUT. */
  readonly type?: string;
  readonly role?: string;
  readonly contentEditable?: true;
  readonly readOnly?: true;
  readonly label?: string;
  /** Space picks it up, and the arrow keys move it. */
  readonly isDraggable?: true;
  /** The focus is somewhere inside, where it can't be inspected. */
  readonly isHidden?: true;
}

/** How the functions in the page read its elements. */
interface PageReader {
  /** Selectors for elements that take text, for native buttons, and for what opens a menu. */
  readonly TEXTS: string;
  readonly BUTTONS: string;
  readonly MENUS: string;
  attribute(element: Element, name: string): string;
  joined(...words: readonly string[]): string;
  textIn(element: Element | null | undefined): string;
  /** In capitals, unless the element belongs to a drawing. */
  tagOf(element: Element): string;
  /** Also crosses shadow roots, as `closest` does. */
  parentOf(element: Element): Element | null;
  closest(element: Element, selector: string): Element | undefined;
  /** Returns the text of the elements whose ids are in the attribute. */
  textsBy(element: Element, name: string): string;
  /** The element's name, apart from its text. */
  nameOf(element: Element): string;
  textOf(element: Element): string;
  /** For a button without text: the words on its icon. */
  wordsInside(element: Element): string;
  /** The same, or otherwise what the page's code calls it. */
  codeNameOf(element: Element): string;
  hasShortText(element: Element): boolean;
  /** Returns the clickable elements among the element and those around it, from the inside out. */
  clickablesFrom(element: Element): Element[];
  /** Returns whether it is an option only by its role, such as a message in a list. */
  isRecord(element: Element): boolean;
  /** Returns the menu, calendar or dialog above the page that the element is in. */
  layerOf(element: Element): Element | undefined;
  /** Returns the border around a text field, if it has one. */
  borderOf(element: Element): Element | undefined;
  /** Returns the outermost element that belongs to the same field or button. */
  widgetOf(element: Element): Element;
  /** Returns the others that match in the nearest group that has any: in its line, or its column. */
  lineOf(element: Element, selector: string): Element[];
  /** Returns the short text in front of the element and of the controls before it. */
  captionOf(element: Element, levels?: number): string;
  /** Null if the frame can't be inspected, undefined if the element isn't a frame. */
  documentIn(frame: Element): Document | null | undefined;
  /** Returns whether a closed shadow root shows something in the element's place. */
  hidesInside(element: Element): boolean;
}

/** What a look has found, for the functions that run after it. */
interface Found {
  readonly target: Element;
  /** The button of the form that Enter submits, and the suggestion that Enter chooses instead. */
  readonly submit?: Element | undefined;
  readonly suggestion?: Element | undefined;
  /** The clickable elements around the target, from the inside out. */
  readonly clickables: readonly Element[];
  /** What the input activates besides the target, and where the keys go in an empty frame. */
  readonly alsoReached: readonly (Element | null | undefined)[];
}

/**
 * What the functions in the page share with each other. Each document has its own, which the page can't
 * reach.
 */
export interface GuardWorld {
  kelvoRead?: PageReader;
  kelvoFound?: Found | undefined;
  /** The fields that the agent has typed into or chosen a value for. */
  kelvoTyped?: WeakSet<EventTarget>;
  /** The field whose value the next click or Enter chooses. */
  kelvoOpener?: Element | undefined;
}
