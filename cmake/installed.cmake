# Writes "installed.ini" into the folder that was just installed: which version lies there, and what belongs to it.
# An update removes nothing else. Other versions read it, so its form stays.
set(owned installed.ini)
foreach(file IN LISTS CMAKE_INSTALL_MANIFEST_FILES)
  cmake_path(NORMAL_PATH file)
  cmake_path(RELATIVE_PATH file BASE_DIRECTORY ${CMAKE_INSTALL_PREFIX})
  while(file)  # with the folders that it lies in
    list(APPEND owned ${file})
    cmake_path(GET file PARENT_PATH file)
  endwhile()
endforeach()
list(REMOVE_DUPLICATES owned)
list(SORT owned)
list(JOIN owned "=1\n" owned)
file(WRITE ${CMAKE_INSTALL_PREFIX}/installed.ini
     "[product]\nid=local.quillvox.desktop\nversion=${version}\n[owned]\n${owned}=1\n")
