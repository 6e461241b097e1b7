// A network between two peer connections that loses packets.
import { once } from 'node:events';
import { createSocket } from 'node:dgram';
import { isIPv4 } from 'node:net';

export class Network {
  /** A share of the packets. */
  lost = 0;
  sides = {};

  /** It stands between these two sides. */
  static async between(test, ...names) {
    const network = new Network();
    for (const name of names) {
      const door = createSocket('udp4').bind(0, '127.0.0.1');
      await once(door, 'listening');
      test.after(() => door.close());
      network.sides[name] = { door };
    }
    const [one, other] = Object.values(network.sides);
    one.door.on('message', (packet) => network.carry(packet, other, one));
    other.door.on('message', (packet) => network.carry(packet, one, other));
    return network;
  }

  /** What the other side is told in place of this side's candidate; "" for one that this network doesn't reach. */
  candidateOf(name, text) {
    const words = text.split(' ');
    if (!/^udp$/i.test(words[2]) || !isIPv4(words[4])) return '';
    const side = this.sides[name];
    side.place = [Number(words[5]), words[4]];
    words.splice(4, 2, '127.0.0.1', side.door.address().port);
    return words.join(' ');
  }

  /** From now on nothing reaches that side, until a new connection begins. */
  cut(name) {
    this.sides[name].place = undefined;
  }

  /** What comes in at a side's door is for that side, and comes out of the sender's. */
  carry(packet, sender, receiver) {
    if (receiver.place && Math.random() >= this.lost) sender.door.send(packet, ...receiver.place, () => {});
  }
}
