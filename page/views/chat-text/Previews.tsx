import './chat-text.css';
import { useState } from 'react';
import { orvaneInvoke, orvaneSend } from '../../bridge';
import { useI18n } from '../../i18n';
import { askedOnce } from '../../lib/asked-once';
import { asText } from '../../lib/settings';
import { type ChannelImage, keyOfImage } from '../../services/chat-text/channel-images';
import { addressesIn, isWebAddress } from '../../services/chat-text/links';
import { useChatSetting } from '../../services/chat-text/preferences';
import { strangersPicture } from '../../services/icons/strangers-pictures';
import { Button, Spinner } from '../../ui';
import { Modal } from '../../ui/Modal';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useSeen } from '../../ui/use-seen';

const MOST_LINK_PREVIEWS = 2;
// Each channel picture is a request to the server, which bans for too many.
const MOST_PICTURES = 6;

const useLinkPreview = askedOnce((url: string) => orvaneInvoke('chat:get-link-preview', { url }));

// Two servers may well have a file of the same name in channels of the same number.
const useChannelImage = askedOnce(async ({ image, connectionId }: { image: ChannelImage; connectionId?: string }) => {
  const address = asText(await orvaneInvoke('chat:fetch-image', { ...image, connectionId }));
  return address.startsWith('data:image/') ? address : null;
});

function Unavailable() {
  const { t } = useI18n();
  return (
    <span className="chat-image-placeholder">
      <SpriteIcon id="client-broken_image" />
      {t('chat.image.unavailable')}
    </span>
  );
}

function Thumbnail({ address, name }: { address: string; name: string }) {
  const [open, setOpen] = useState(false);
  const [failed, setFailed] = useState(false);
  if (failed) return <Unavailable />;
  return (
    <>
      <button type="button" className="chat-image" title={name} onClick={() => setOpen(true)}>
        <img src={address} alt={name} loading="lazy" onError={() => setFailed(true)} />
      </button>
      {open && (
        <Modal title={name} className="chat-image-modal" onClose={() => setOpen(false)}>
          <img src={address} alt={name} />
        </Modal>
      )}
    </>
  );
}

/** Loading it tells its host the reader's address, so they choose. */
function WebImage({ address }: { address: string }) {
  const { t } = useI18n();
  const autoLoad = useChatSetting('autoLoadImages', false);
  const [wanted, setWanted] = useState(false);
  if (autoLoad || wanted) return <Thumbnail address={strangersPicture('chat', address)} name={address} />;
  return (
    <Button title={address} onClick={() => setWanted(true)}>
      <SpriteIcon id="client-image_preview_browse" />
      {t('chat.image.load')}
    </Button>
  );
}

/** Loaded when it comes into sight: a server that bears little would give those of long ago first. */
function StoredImage({ image, connectionId }: { image: ChannelImage; connectionId?: string }) {
  const { seen, place } = useSeen();
  const address = useChannelImage({ image, connectionId }, seen);
  if (seen && address === null) return <Unavailable />;
  if (address) return <Thumbnail address={address} name={image.name} />;
  return (
    <span ref={place} className="chat-image-placeholder is-coming">
      <Spinner />
      <span className="yorn-ellipsis">{image.name}</span>
    </span>
  );
}

function LinkCard({ address }: { address: string }) {
  const preview = useLinkPreview(address);
  const [failed, setFailed] = useState(false);
  if (!preview?.title && !preview?.description) return null;
  const picture = preview.image ?? '';
  return (
    <button
      type="button"
      className="chat-link-preview"
      title={address}
      onClick={() => orvaneSend('app:open-url-preview', address)}
    >
      <span>
        {preview.siteName && <small>{preview.siteName}</small>}
        {preview.title && <strong>{preview.title}</strong>}
        {preview.description && <span>{preview.description}</span>}
      </span>
      {isWebAddress(picture) && !failed && (
        <img src={strangersPicture('card', picture)} alt="" loading="lazy" onError={() => setFailed(true)} />
      )}
    </button>
  );
}

const webImages = (addresses: string[]) =>
  addresses.slice(0, MOST_PICTURES).map((address) => <WebImage key={address} address={address} />);

/** The pictures that a text of others names. */
export const WebImages = ({ text }: { text: string }) => (
  <div className="chat-previews">{webImages(addressesIn(text).images)}</div>
);

/** What stands below a message: its channel pictures, its pictures from the web and cards for its links. */
export function Previews({
  text,
  stored,
  connectionId,
}: {
  text: string;
  stored: ChannelImage[];
  connectionId?: string;
}) {
  const linkPreviews = useChatSetting('linkPreviews', true);
  const { images, pages } = addressesIn(text);
  return (
    <div className="chat-previews">
      {stored.slice(0, MOST_PICTURES).map((image) => (
        <StoredImage key={keyOfImage(image)} image={image} connectionId={connectionId} />
      ))}
      {webImages(images)}
      {pages.slice(0, linkPreviews ? MOST_LINK_PREVIEWS : 0).map((address) => (
        <LinkCard key={address} address={address} />
      ))}
    </div>
  );
}
