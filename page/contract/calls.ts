import type { CommandChannel, EventChannel } from './channels';

/** Payload and answer by command. Each area's file adds its own with `declare module './calls'`. */
export interface Commands {
  'app:get-system-locale': { payload: void; answer: string };
  'app:sync-application-language': { payload: { language: string }; answer: null };
}

/** The argument by event, filled the same way. */
export interface Events {
  'app:on-application-language-changed': { language: string } | string;
}

export type Payload<C extends CommandChannel> = C extends keyof Commands ? Commands[C]['payload'] : unknown;
export type Answer<C extends CommandChannel> = C extends keyof Commands ? Commands[C]['answer'] : unknown;
export type EventArgument<C extends EventChannel> = C extends keyof Events ? Events[C] : unknown;
