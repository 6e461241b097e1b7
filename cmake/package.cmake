# What is installed, and the Debian package of it: tools/package.
include(GNUInstallDirs)
set(doc ${CMAKE_INSTALL_DATADIR}/doc/orvane-yorn)
set(made ${CMAKE_BINARY_DIR}/package)

add_custom_command(OUTPUT ${made}/copyright COMMAND ${CMAKE_SOURCE_DIR}/package/notices ${made}/copyright
  DEPENDS package/notices resources/LICENCES.md package-lock.json VERBATIM)
add_custom_command(OUTPUT ${made}/changelog.gz
  COMMAND ${CMAKE_SOURCE_DIR}/package/changelog ${PROJECT_VERSION} ${made}/changelog.gz
  DEPENDS package/changelog resources/changelog/en.txt resources/build.json VERBATIM)
add_custom_command(OUTPUT ${made}/orvane-yorn.1.gz
  COMMAND gzip -9nc ${CMAKE_SOURCE_DIR}/package/orvane-yorn.1 > ${made}/orvane-yorn.1.gz
  DEPENDS package/orvane-yorn.1 VERBATIM)
add_custom_target(package-texts DEPENDS ${made}/copyright ${made}/changelog.gz ${made}/orvane-yorn.1.gz)
file(MAKE_DIRECTORY ${made})

install(TARGETS orvane-yorn)
install(TARGETS yorn-web-process DESTINATION lib/orvane-yorn/web-process)
install(FILES package/orvane-yorn.desktop DESTINATION ${CMAKE_INSTALL_DATADIR}/applications)
install(FILES ${made}/copyright ${made}/changelog.gz DESTINATION ${doc})
install(FILES ${made}/orvane-yorn.1.gz DESTINATION ${CMAKE_INSTALL_MANDIR}/man1)
foreach(size 32x32 128x128)
  install(FILES resources/icons/${size}.png DESTINATION ${CMAKE_INSTALL_DATADIR}/icons/hicolor/${size}/apps
    RENAME orvane-yorn.png)
endforeach()
install(FILES resources/logo.svg DESTINATION ${CMAKE_INSTALL_DATADIR}/icons/hicolor/scalable/apps
  RENAME orvane-yorn.svg)

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_NAME orvane-yorn)
set(CPACK_PACKAGE_CONTACT "Orvane Yorn <support@orvane.example>")
set(CPACK_PACKAGE_FILE_NAME OrvaneYorn-${PROJECT_VERSION}-amd64)
set(CPACK_PACKAGING_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_INSTALL_DEFAULT_DIRECTORY_PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE
  WORLD_READ WORLD_EXECUTE)
set(CPACK_DEBIAN_PACKAGE_SECTION net)
set(CPACK_DEBIAN_PACKAGE_DESCRIPTION "voice chat on TeamSpeak 3 servers
Connects to several servers at once, shows their channels and who is talking,
and lets you speak, whisper, chat, share files and your screen.")
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
# What is loaded or started while the program runs, so that no linker knows of it.
set(CPACK_DEBIAN_PACKAGE_DEPENDS "glib-networking, ca-certificates, xdg-utils, desktop-file-utils, librsvg2-common, \
fonts-noto-color-emoji, gstreamer1.0-plugins-good, gstreamer1.0-plugins-bad, gstreamer1.0-nice, gstreamer1.0-pipewire")
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS
  "pipewire-alsa | libasound2-plugins, gstreamer1.0-alsa, pkexec, playerctl")
include(CPack)
