type Place = 'card' | 'chat' | 'banner' | 'button' | 'song' | 'film' | 'badge';

/**
 * The address under which the back end hands on a picture that a person or a server names. Never give such an address
 * to the web view itself: it would unpack any size, draw any SVG, and call whatever lies in the user's own network.
 */
export const strangersPicture = (place: Place, address: string, connectionId = '') =>
  `yorn-picture://localhost/${place}/${encodeURIComponent(connectionId)}?${encodeURIComponent(address)}`;
