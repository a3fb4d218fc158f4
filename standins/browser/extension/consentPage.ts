import { chrome } from './chrome.ts';

/** The window that asks. */
const host = new URLSearchParams(location.search).get('host') ?? '';
document.querySelector('strong')!.textContent = host;
for (const button of document.querySelectorAll('button')) {
  button.addEventListener('click', () => {
    void chrome.runtime.sendMessage({ host, decision: button.value });
  });
}
/** A long name wraps to another line, and the size of the window's frame is only known later. */
const showAll = (): void => resizeBy(0, document.documentElement.offsetHeight - innerHeight);
addEventListener('resize', showAll);
showAll();
