import type { Place } from '../place.ts';
import { chatPlace } from './chat.ts';
import { livePlace } from './live.ts';
import { meetingsPlace } from './meetings.ts';
import { projectPlace } from './project.ts';
import { settingsPlace } from './settings.ts';
import { todayPlace } from './today.ts';
import { voicesPlace } from './voices.ts';

/** In the order in which the window lists them. */
export const PLACES: readonly Place[] = [
  livePlace,
  todayPlace,
  meetingsPlace,
  chatPlace,
  projectPlace,
  voicesPlace,
  settingsPlace,
];
