import { runTask } from '../../../ui/tasks.ts';

/** Returns the page's element with that id. */
export function part<Part extends HTMLElement = HTMLElement>(id: string): Part {
  return document.getElementById(id) as Part;
}

/** Makes a button do its task at each click, but only once at a time. */
export function onClick(id: string, task: () => Promise<unknown>): void {
  const button = part<HTMLButtonElement>(id);
  button.addEventListener('click', () => void runTask(button, task));
}
