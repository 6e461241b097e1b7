import type { z } from 'zod';
import type { COMMANDS, EVENTS } from './schemas';

type Table = typeof COMMANDS;

/** A server that a tab has entered. A command that names it is refused once the tab has entered the next one. */
export interface Visit {
  connectionId?: string;
  visit?: number;
}

/**
 * Somebody on a server, as the user saw them. The number passes to the next who comes: with the unique id beside it, a
 * command reaches them under the number that they have now, or is refused.
 */
export interface Person {
  clientId: number;
  clientUniqueId?: string;
  nickname?: string;
}

/** What names somebody by a number may also say who that is. */
type WithPerson<P> = P extends { clientId: unknown }
  ? P & Omit<Person, 'clientId'>
  : P extends { clientIds?: unknown }
    ? P & { people?: Person[] }
    : P extends { botId: string }
      ? P & { botDatabaseId?: number }
      : P;

/** Any record, also in place of no payload, may name the server that the command is for. */
type Pinnable<P> = P extends undefined ? Visit | undefined : P extends object ? WithPerson<P> & Visit : P;

type Declared = {
  [C in keyof Table]: { payload: Pinnable<z.input<Table[C]['payload']>>; answer: z.infer<Table[C]['answer']> };
};

/** Payload and answer by command. What the page answers itself is added with `declare module`. */
export interface Commands extends Declared {}

export type CommandChannel = keyof Commands;
export type EventChannel = keyof typeof EVENTS;

export type Payload<C extends CommandChannel> = Commands[C]['payload'];
export type Answer<C extends CommandChannel> = Commands[C]['answer'];
export type EventArgument<C extends EventChannel> = z.infer<(typeof EVENTS)[C]>;
