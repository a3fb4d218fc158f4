const ICONS = {
  live: 'M4 10v4M8 7v10M12 4v16M16 8v8M20 10v4',
  today: 'M5 6h14v14H5zM5 10.5h14M9 3.5V7M15 3.5V7',
  meetings: 'M6 4h9l3 3v13H6zM9 11h6M9 15h6',
  chat: 'M5 5h14v11h-7l-4 4v-4H5z',
  project: 'M12 4l8 4-8 4-8-4zM4 12l8 4 8-4M4 16l8 4 8-4',
  voices: 'M12 12a4 4 0 1 0 0-8 4 4 0 0 0 0 8zM4 20c1-4 4-6 8-6s7 2 8 6',
  settings: 'M4 7h9M17 7h3M4 17h3M11 17h9M15 5v4M9 15v4',
  back: 'M14.5 6l-6 6 6 6',
  close: 'M6.5 6.5l11 11M17.5 6.5l-11 11',
  done: 'M5 12.5l4.5 4.5L19 7.5',
  warning: 'M12 4.5L21 19.5H3zM12 10.5v4M12 17v.2',
  folder: 'M4 6h6l2 2.5h8V19H4z',
  send: 'M12 19V6M6 11.5L12 5.5l6 6',
  unfold: 'M6 9.5l6 6 6-6',
} as const;
export type IconName = keyof typeof ICONS;

/** A line icon. It has no meaning on its own: there is text next to it, or the control has a label. */
export function icon(name: IconName): SVGSVGElement {
  const space = 'http://www.w3.org/2000/svg';
  const svg = document.createElementNS(space, 'svg');
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.setAttribute('class', 'icon');
  svg.setAttribute('aria-hidden', 'true');
  const path = document.createElementNS(space, 'path');
  path.setAttribute('d', ICONS[name]);
  svg.append(path);
  return svg;
}
