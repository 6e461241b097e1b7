import type { z } from 'zod';
import type { COMMANDS, EVENTS } from './schemas';

type Table = typeof COMMANDS;

/** A server that a tab has entered. A command that names it is refused once the tab has entered the next one. */
export interface Visit {
  connectionId: string | undefined;
  visit: number | undefined;
}

/** The form that has asked for it: closing that takes back what the server hasn't got. */
export interface Asked {
  errand?: string;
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

/** Any record, also in place of no payload, may name the server that the command is for, and the form that asks. */
type Pinnable<P> = P extends undefined
  ? (Partial<Visit> & Asked) | undefined
  : P extends object
    ? WithPerson<P> & Partial<Visit> & Asked
    : P;

/** What changes something on a server says on which: by the time that it is sent, another one may be in front. */
type Acting =
  | `connection:${'add' | 'ban' | 'create' | 'delete' | 'edit' | 'join' | 'kick' | 'move' | 'poke' | 'request' | 'send' | 'set-client' | 'set-own' | 'subscribe' | 'upload' | 'use'}${string}`
  | `chat:${'delete' | 'send' | 'upload'}-${string}`
  | `bot:${string}`
  | `permissions:${'add' | 'create' | 'delete' | 'remove' | 'rename' | 'set'}-${string}`
  | `app:open-${'channel-edit' | 'channel-files' | 'channel-description' | 'icon-viewer' | 'permission' | 'server-edit' | 'server-group'}${string}`;

type Declared = {
  [C in keyof Table]: { payload: Pinnable<z.input<Table[C]['payload']>>; answer: z.infer<Table[C]['answer']> };
};

/** Payload and answer by command. What the page answers itself is added with `declare module`. */
export interface Commands extends Declared {}

export type CommandChannel = keyof Commands;
export type EventChannel = keyof typeof EVENTS;

export type Payload<C extends CommandChannel> = Commands[C]['payload'];
/** The same as it is sent without a window's connection, which would add its visit. */
export type Sent<C extends CommandChannel> = C extends Acting ? Payload<C> & Visit : Payload<C>;
export type Answer<C extends CommandChannel> = Commands[C]['answer'];
export type EventArgument<C extends EventChannel> = z.infer<(typeof EVENTS)[C]>;
